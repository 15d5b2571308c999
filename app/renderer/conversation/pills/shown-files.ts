import type { ContextPill } from './context-pill';

/** The files that show below a prompt: the picture of a marked page belongs to its mark. */
export function shownFiles(references: readonly string[], pills: readonly ContextPill[]): string[] {
  const pictures = pills.map((pill) =>
    pill.kind === 'browser_annotation' ? pill.screenshotAttachmentId : undefined,
  );
  return [...new Set(references)].filter((reference) => !pictures.includes(reference));
}
