/*
 * Shows the context items of a sent prompt without any way to change them. It splits the items by
 * kind, because quotes share one chip while browser annotations get one each.
 */
import type {
  BrowserAnnotationPill,
  ContextPill,
  SelectedTextPill,
} from '../conversation/pills/context-pill';
import { BrowserAnnotationList } from './browser-annotation-list';
import { SelectedTextAnnotations } from './selected-text-annotations';

/** Shows the context items of a sent prompt. */
export function MessageContextPills({ contextPills }: { contextPills: readonly ContextPill[] }) {
  // The type predicate narrows the array's type, which the list component requires.
  const quotes = contextPills.filter(
    (pill): pill is SelectedTextPill => pill.kind === 'selected_text',
  );
  const marks = contextPills.filter(
    (pill): pill is BrowserAnnotationPill => pill.kind === 'browser_annotation',
  );
  return (
    <>
      <SelectedTextAnnotations annotations={quotes} readOnly />
      <BrowserAnnotationList annotations={marks} readOnly />
    </>
  );
}
