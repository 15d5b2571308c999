/** Lies in a project's folder and says what its agents are to follow, as if their user had written it. */
export const RULES_FILE = 'AGENTS.md';
