import type { AssistantTranscriptRow } from '../../conversation/rows/transcript-row';
import { type CatalogModel, isSameModel } from '../../services/cloud/credentials/model-selection';
import type { AutoModel } from '../turn/model-explanations';

/** Returns the automatically selected model with its label, or null while the catalog of models isn't loaded. */
export function resolveAutoModelBadge(
  selection: AssistantTranscriptRow['autoModelSelection'],
  catalog: readonly CatalogModel[] = [],
): AutoModel | null {
  if (!selection || catalog.length === 0) return null;
  const model = catalog.find(({ model_selection }) => isSameModel(model_selection, selection));
  return {
    label: model?.label ?? selection.model_id,
    provider: model?.provider ?? selection.provider,
    effort: selection.effort,
  };
}
