import { plainWords } from '../../../base/common/plain-words';

const LONGEST = 60;

/** A name for a chat, from the first line of its first prompt; null when it has no words. */
export function titleFromPrompt(prompt: string): string | null {
  const lines = plainWords(prompt)
    .split('\n')
    .map((line) =>
      line
        .replace(/^\s*[*+]\s+/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    );
  // "---" or "{" says little, unless there is nothing else.
  const text = lines.find((line) => /[\p{L}\p{N}]/u.test(line)) ?? lines.find((line) => line);
  if (!text) return null;
  const points = [...text];
  if (points.length <= LONGEST) return text;
  const cut = points.slice(0, LONGEST).join('');
  const lastSpace = cut.lastIndexOf(' ');
  return `${(lastSpace > LONGEST / 2 ? cut.slice(0, lastSpace) : cut).replace(/[\s,;:.]+$/, '')}…`;
}
