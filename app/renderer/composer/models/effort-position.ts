import { effortLabel } from '../../services/cloud/credentials/effort-label';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';

/**
 * Returns the position of the chosen reasoning effort among those of a model, with its label. Null if the model has no
 * such setting.
 */
export function getEffortPosition(
  model: Pick<CatalogModel, 'reasoning_efforts' | 'default_effort'> | undefined,
  chosenEffort: string | null | undefined,
) {
  const efforts = model?.reasoning_efforts ?? [];
  const effort = chosenEffort ?? model?.default_effort ?? efforts[0];
  if (efforts.length === 0 || !effort) return null;
  const label = effortLabel(effort) ?? effort;
  // The highest effort isn't recognizable by its label, unless it is called "max".
  const isMaximum = efforts.length > 1 && effort === efforts.at(-1) && effort !== 'max';
  return {
    efforts,
    index: Math.max(0, efforts.indexOf(effort)),
    label,
    spoken: isMaximum ? `${label} · Max` : label,
  };
}
