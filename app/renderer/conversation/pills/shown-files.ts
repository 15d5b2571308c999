import type { ContextPill } from './context-pill';

/** Returns the files to show below a prompt, without the screenshots that belong to its annotations. */
export function shownFiles(references: readonly string[], pills: readonly ContextPill[]): string[] {
  const pictures = pills.map((pill) =>
    pill.kind === 'browser_annotation' ? pill.screenshotAttachmentId : undefined,
  );
  return [...new Set(references)].filter((reference) => !pictures.includes(reference));
}
