/**
 * The name of a file in the project folder that contains instructions for agents. They follow it as if the user had
 * written it.
 */
export const RULES_FILE = 'AGENTS.md';
