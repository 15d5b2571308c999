/** The first characters, without half of a pair that makes up one sign. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  const last = text.charCodeAt(length - 1);
  const isHalf = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, Math.max(0, isHalf ? length - 1 : length));
}

/** The beginning of a longer text, up to the end of a word where blanks tell of one. */
export function shortened(text: string, longest: number): string {
  if (text.length <= longest) return text;
  const words = cutText(text, longest + 1).replace(/\S*$/, '');
  const cut = words.length > longest / 2 ? words : cutText(text, longest);
  return `${cut.replace(/[\s,;:.，、；：。-]+$/, '')}…`;
}
