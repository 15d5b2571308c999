import { createFenceFinder } from './normalize-markdown';

const NUMBER = /^\d+(?=[.)]\s)/;
/**
 * Matches a line that begins with a letter. Directly below a list item, it belongs to that item, so the numbering
 * continues.
 */
const TEXT = /^\p{L}/u;

/**
 * Replaces the numbers in ordered lists by the numbers that are shown, because authors can write "1." for each item.
 * Afterwards, a text can be split within a list.
 */
export function renumberListItems(text: string): string {
  const fences = createFenceFinder();
  let number = 0;
  let isAfterBlank = true;
  /** The additional indentation for the lines of an item whose new number is longer than the old one. */
  let addedIndent = '';
  const numberLine = (line: string) => {
    const isFenced = fences.isFenced(line);
    if (/^\s/.test(line)) return addedIndent + line;
    const writtenNumber = isFenced ? undefined : NUMBER.exec(line)?.[0];
    if (writtenNumber === undefined) {
      if (isFenced || isAfterBlank || !TEXT.test(line)) number = 0;
      addedIndent = '';
      return line;
    }
    number = number > 0 ? number + 1 : Number(writtenNumber);
    addedIndent = ' '.repeat(Math.max(0, String(number).length - writtenNumber.length));
    return number + line.slice(writtenNumber.length);
  };
  return text
    .split('\n')
    .map((line) => {
      const isBlank = !line.trim();
      const numbered = isBlank ? line : numberLine(line);
      isAfterBlank = isBlank;
      return numbered;
    })
    .join('\n');
}
