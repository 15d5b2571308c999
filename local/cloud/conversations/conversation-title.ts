import { markdownToPlainText } from '../../../base/common/markdown-to-plain-text';
import { shortenText } from '../../../base/common/truncate-text';

const LONGEST = 60;

/** A name for a chat, from the first line of its first prompt; null when it has no words. */
export function createTitleFromPrompt(prompt: string): string | null {
  const lines = markdownToPlainText(prompt)
    .split('\n')
    .map((line) =>
      line
        .replace(/^\s*[*+]\s+/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    );
  // "---" or "{" says little, unless there is nothing else.
  const text = lines.find((line) => /[\p{L}\p{N}]/u.test(line)) ?? lines.find((line) => line);
  return text ? shortenText(text, LONGEST) : null;
}
