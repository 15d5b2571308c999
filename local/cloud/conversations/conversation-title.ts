import { markdownToPlainText } from '../../../base/common/markdown-to-plain-text';
import { shortenTextWithEllipsis } from '../../../base/common/truncate-text';

const LONGEST = 60;

/** Derives a chat's title from the first line of its first prompt. Returns null if the prompt has no text. */
export function createTitleFromPrompt(prompt: string): string | null {
  const lines = markdownToPlainText(prompt)
    .split('\n')
    .map((line) =>
      line
        .replace(/^\s*[*+]\s+/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    );
  // Chooses the first line that contains letters or digits, rather than one like "---" or "{".
  const text = lines.find((line) => /[\p{L}\p{N}]/u.test(line)) ?? lines.find((line) => line);
  return text ? shortenTextWithEllipsis(text, LONGEST) : null;
}
