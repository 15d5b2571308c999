/*
 * Tells at run time whether an unknown value is an accepted source kind, which also narrows its
 * type.
 */
import type { ContextSourceKind } from './context-pill';

const KINDS: readonly unknown[] = [
  'assistant_markdown',
  'assistant_summary',
  'assistant_trace',
  'assistant_diff',
  'assistant_artifact',
  'user_message',
] satisfies ContextSourceKind[];

export const isContextSourceKind = (value: unknown): value is ContextSourceKind =>
  KINDS.includes(value);
