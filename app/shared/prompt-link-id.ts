/** Ids of conversations and prompts as links carry them. */
export const PROMPT_LINK_ID_PATTERN = /^[A-Za-z0-9_.:-]{1,200}$/;
