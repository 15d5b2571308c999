/**
 * Returns a code such as "⟨U+200B⟩", which replaces a character that is invisible or changes the direction of the text.
 */
export const formatCharacterCode = (character: string): string => {
  const code = (character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0');
  return `⟨U+${code}⟩`;
};

/**
 * Matches all characters that are invisible, look like an ordinary space or change the direction of the text. Such
 * characters can hide what a command does. For example, a "#" begins a comment in the shell only after an ordinary
 * space.
 */
const MISLEADING_CHARACTERS =
  /[\p{Cc}\p{Cf}\p{Cs}\p{Co}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;
const ORDINARY_WHITESPACE = new Set([' ', '\n', '\t']);

/** Replaces invisible and other misleading characters in a text with codes. */
export const showInvisibleCharacters = (text: string): string =>
  text.replace(MISLEADING_CHARACTERS, (character) =>
    ORDINARY_WHITESPACE.has(character) ? character : formatCharacterCode(character),
  );
