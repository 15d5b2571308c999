/** Returns the first characters of a text, without splitting a character that consists of two code units. */
export function truncateText(text: string, length: number): string {
  if (text.length <= length) return text;
  const lastCodeUnit = text.charCodeAt(length - 1);
  const splitsCharacter = lastCodeUnit >= 0xd800 && lastCodeUnit <= 0xdbff;
  return text.slice(0, Math.max(0, splitsCharacter ? length - 1 : length));
}

/** Shortens a text that is longer than `maxLength`, and adds an ellipsis. Cuts it after a whole word if possible. */
export function shortenTextWithEllipsis(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const wholeWords = truncateText(text, maxLength + 1).replace(/\S*$/, '');
  const cut = wholeWords.length > maxLength / 2 ? wholeWords : truncateText(text, maxLength);
  return `${cut.replace(/[\s,;:.，、；：。-]+$/, '')}…`;
}
