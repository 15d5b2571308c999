/** Stands for a character that nobody can see, or that changes how others are read. */
export const characterCode = (character: string): string => {
  const code = (character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0');
  return `⟨U+${code}⟩`;
};
