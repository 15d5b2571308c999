import type { ContextPill } from './context-pill';

/** Returns the files to show below a prompt, without the screenshots that belong to its annotations. */
export function excludeAnnotationScreenshots(
  fileReferences: readonly string[],
  pills: readonly ContextPill[],
): string[] {
  const pictures = pills.map((pill) =>
    pill.kind === 'browser_annotation' ? pill.screenshotAttachmentId : undefined,
  );
  return [...new Set(fileReferences)].filter((reference) => !pictures.includes(reference));
}
