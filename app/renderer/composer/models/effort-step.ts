import { effortLabel } from '../../services/cloud/credentials/effort-label';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';

/** Where on a model's scale of effort a choice stands; null for a model without the choice. */
export function effortStep(
  model: Pick<CatalogModel, 'reasoning_efforts' | 'default_effort'> | undefined,
  chosen: string | null | undefined,
) {
  const efforts = model?.reasoning_efforts ?? [];
  const effort = chosen ?? model?.default_effort ?? efforts[0];
  if (efforts.length === 0 || !effort) return null;
  const label = effortLabel(effort) ?? effort;
  const isMost = efforts.length > 1 && effort === efforts.at(-1) && effort !== 'max';
  return {
    efforts,
    index: Math.max(0, efforts.indexOf(effort)),
    label,
    spoken: isMost ? `${label} · Max` : label,
  };
}
