import type { AnnotationTarget } from './context-pill';

export const annotationTargetLabel = (target: AnnotationTarget): string =>
  target.kind === 'region' ? 'Selected region' : target.name || target.textPreview || target.tag;
