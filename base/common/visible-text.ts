/** Stands for a character that nobody can see, or that changes how others are read. */
export const characterCode = (character: string): string => {
  const code = (character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0');
  return `⟨U+${code}⟩`;
};

/**
 * Whatever a reader can't see, or takes for a plain blank, and what turns the direction of a text. A
 * shell, for one, sees no beginning of a comment behind a blank that is none.
 */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Cs}\p{Co}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;
const PLAIN = new Set([' ', '\n', '\t']);

/** The text as it is, with such characters as codes. */
export const visibleText = (text: string): string =>
  text.replace(UNSEEN, (character) =>
    PLAIN.has(character) ? character : characterCode(character),
  );
