/**
 * The name of the file in the project folder that contains instructions for agents. Agents follow them like the user's
 * own prompts, so the user is warned before a collaborator changes this file.
 */
export const RULES_FILE = 'AGENTS.md';
