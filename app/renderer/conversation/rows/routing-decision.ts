import { isRecord } from '../../../../base/common/is-record';
import type { RoutingDecision } from './transcript-row';

const CHOICES: Readonly<Record<string, readonly unknown[]>> = {
  classifier: ['arch', 'jev'],
  action: ['stay', 'switch', 'pending'],
  task_boundary: ['read_only_child', 'workspace_write_child'],
  verification_status: ['pending', 'accepted', 'rejected', 'not_required'],
};
const TEXTS = ['workflow', 'recommended_model_id', 'executed_model_id', 'effort'];

/** What Auto routing decided for a turn; null for all that isn't whole. */
export function parseRoutingDecision(value: unknown): RoutingDecision | null {
  if (!isRecord(value)) return null;
  const isWhole =
    typeof value.reason === 'string' &&
    Object.entries(CHOICES).every(([key, choices]) => choices.includes(value[key])) &&
    TEXTS.every((key) => value[key] === null || typeof value[key] === 'string');
  if (!isWhole) return null;
  const keys = [...Object.keys(CHOICES), ...TEXTS, 'reason'];
  return Object.fromEntries(keys.map((key) => [key, value[key]])) as unknown as RoutingDecision;
}
