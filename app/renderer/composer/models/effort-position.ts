import { effortLabel } from '../../services/cloud/credentials/effort-label';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';

/**
 * Returns the label of the chosen reasoning effort and its index in the model's list of efforts. Returns null if the
 * model has no such setting.
 */
export function describeReasoningEffort(
  model: Pick<CatalogModel, 'reasoning_efforts' | 'default_effort'> | undefined,
  chosenEffort: string | null | undefined,
) {
  const efforts = model?.reasoning_efforts ?? [];
  const effort = chosenEffort ?? model?.default_effort ?? efforts[0];
  if (efforts.length === 0 || !effort) return null;
  const label = effortLabel(effort) ?? effort;
  // Whether to add "Max" to the label. Not necessary if the label itself says that this is the highest effort.
  const isMaximum = efforts.length > 1 && effort === efforts.at(-1) && effort !== 'max';
  return {
    efforts,
    index: Math.max(0, efforts.indexOf(effort)),
    label,
    spoken: isMaximum ? `${label} · Max` : label,
  };
}
