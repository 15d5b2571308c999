/*
 * Validates an untyped routing record against fixed choices and text fields, and copies just the
 * known fields into a typed decision.
 */
import { isRecord } from '../../../../base/common/is-record';
import type { RoutingDecision } from './transcript-row';

const CHOICES: Readonly<Record<string, readonly unknown[]>> = {
  classifier: ['arch', 'jev'],
  action: ['stay', 'switch', 'pending'],
  task_boundary: ['read_only_child', 'workspace_write_child'],
  verification_status: ['pending', 'accepted', 'rejected', 'not_required'],
};
const TEXTS = ['workflow', 'recommended_model_id', 'executed_model_id', 'effort'];

/** Parses what Auto routing has decided for a turn. Returns null if any part is missing or invalid. */
export function parseRoutingDecision(value: unknown): RoutingDecision | null {
  if (!isRecord(value)) return null;
  // The `TEXTS` fields may be null but not absent, because `undefined` fails both tests. `reason`
  // must be a string.
  const isValid =
    typeof value.reason === 'string' &&
    Object.entries(CHOICES).every(([key, choices]) => choices.includes(value[key])) &&
    TEXTS.every((key) => value[key] === null || typeof value[key] === 'string');
  if (!isValid) return null;
  // Copying by key leaves out unknown fields of the input. A new field must be added to these
  // lists to get through.
  const keys = [...Object.keys(CHOICES), ...TEXTS, 'reason'];
  return Object.fromEntries(keys.map((key) => [key, value[key]])) as unknown as RoutingDecision;
}
