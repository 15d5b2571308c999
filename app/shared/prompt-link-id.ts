/** Matches the ids of chats and prompts in links. */
export const PROMPT_LINK_ID_PATTERN = /^[A-Za-z0-9_.:-]{1,200}$/;
