/*
 * Labels an annotated target, falling through an empty name and preview to its tag.
 */
import type { BrowserAnnotationTarget } from '../../../features/browser-workspace/contract/annotations';

export const annotationTargetLabel = (target: BrowserAnnotationTarget): string =>
  target.kind === 'region' ? 'Selected region' : target.name || target.textPreview || target.tag;
