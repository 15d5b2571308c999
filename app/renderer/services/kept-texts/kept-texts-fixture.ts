/*
 * Empties an account's `UnsentTexts` by writing null to each place that holds a text.
 */
import { getUnsentTexts } from './texts-of-account';
import type { TextKind } from './unsent-texts';

/**
 * A `Record` over `TextKind` fails type checking if a kind is missing here, so none is skipped.
 */
const KINDS: Record<TextKind, true> = {
  brief: true,
  comment: true,
  commit: true,
  draft: true,
  edit: true,
  files: true,
  leaving: true,
  preview: true,
  publish: true,
  quotes: true,
  recall: true,
  route: true,
  sent: true,
  setup: true,
  task: true,
  unsent: true,
};

export function deleteUnsentTexts(accountId?: string): void {
  const kept = getUnsentTexts(accountId);
  for (const kind of Object.keys(KINDS) as TextKind[]) {
    for (const [place] of kept.list(kind)) kept.write(kind, place, null);
  }
}
