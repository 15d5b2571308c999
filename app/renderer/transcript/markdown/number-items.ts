import { fenceFinder } from './normalize-markdown';

const NUMBER = /^\d+(?=[.)]\s)/;
/** Without a blank line before it, it belongs to the item. */
const TEXT = /^\p{L}/u;

/** Gives the items of lists the numbers that their readers see, whatever their author wrote. */
export function numberItems(text: string): string {
  const fences = fenceFinder();
  let number = 0;
  let isAfterBlank = true;
  /** What belongs to an item has to stand below its text. */
  let shift = '';
  const numberLine = (line: string) => {
    const isFenced = fences.isFenced(line);
    if (/^\s/.test(line)) return shift + line;
    const own = isFenced ? undefined : NUMBER.exec(line)?.[0];
    if (own === undefined) {
      if (isFenced || isAfterBlank || !TEXT.test(line)) number = 0;
      shift = '';
      return line;
    }
    number = number > 0 ? number + 1 : Number(own);
    shift = ' '.repeat(Math.max(0, String(number).length - own.length));
    return number + line.slice(own.length);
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
