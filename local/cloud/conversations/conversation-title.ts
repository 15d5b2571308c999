import { markdownAsTyped } from '../../../base/common/markdown-as-typed';

const LONGEST = 60;

/** A name for a chat, from the first line of its first prompt; null when it has no words. */
export function titleFromPrompt(prompt: string): string | null {
  const line = prompt
    .split('\n')
    .map((text) =>
      markdownAsTyped(text)
        .replace(/^[#>\s-]+|[*`]+/g, '')
        .trim(),
    )
    .find((text) => text !== '');
  if (!line) return null;
  const text = line.replace(/\s+/g, ' ');
  const points = [...text];
  if (points.length <= LONGEST) return text;
  const cut = points.slice(0, LONGEST).join('');
  const lastSpace = cut.lastIndexOf(' ');
  return `${(lastSpace > LONGEST / 2 ? cut.slice(0, lastSpace) : cut).replace(/[\s,;:.]+$/, '')}…`;
}
