import { createCodeFenceFinder } from './normalize-markdown';

const NUMBER = /^\d+(?=[.)]\s)/;
/**
 * Matches a line that begins with a letter. Directly below a list item, such a line belongs to the item and doesn't end
 * the list.
 */
const TEXT = /^\p{L}/u;

/**
 * Numbers the items of ordered lists consecutively, because authors can write "1." for each. Without this, the
 * numbering would start again wherever a list is split into pieces.
 */
export function renumberListItems(text: string): string {
  const fences = createCodeFenceFinder();
  /** The number of the last list item that was read, or 0 outside of ordered lists. */
  let lastNumber = 0;
  let isAfterBlank = true;
  /**
   * The additional indentation for the lines of a list item. If renumbering gives the item more digits, its other lines
   * must move to stay aligned with the text.
   */
  let addedIndent = '';

  const renumberLine = (line: string) => {
    const isFenced = fences.isFenced(line);
    const isIndented = /^\s/.test(line);
    if (isIndented) return addedIndent + line;

    const writtenNumber = isFenced ? undefined : NUMBER.exec(line)?.[0];
    if (writtenNumber === undefined) {
      const continuesItem = !isFenced && !isAfterBlank && TEXT.test(line);
      if (!continuesItem) lastNumber = 0;
      addedIndent = '';
      return line;
    }
    lastNumber = lastNumber > 0 ? lastNumber + 1 : Number(writtenNumber);
    const addedDigits = String(lastNumber).length - writtenNumber.length;
    addedIndent = ' '.repeat(Math.max(0, addedDigits));
    return lastNumber + line.slice(writtenNumber.length);
  };

  const renumberedLines = text.split('\n').map((line) => {
    const isBlank = !line.trim();
    const renumberedLine = isBlank ? line : renumberLine(line);
    isAfterBlank = isBlank;
    return renumberedLine;
  });
  return renumberedLines.join('\n');
}
