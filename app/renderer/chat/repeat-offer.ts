import {
  effectiveDefaultModel,
  findCatalogModel,
  isEntryUsable,
  type ModelSelection,
  type ProviderAvailability,
} from '../services/cloud/credentials/model-selection';

interface RepeatFacts {
  selection: ModelSelection;
  /** Those of the user's own. */
  providers: ProviderAvailability;
  prompt: string | null;
  isTurnActive: boolean;
}

/** Whether the last prompt was meant for an agent, while there was no AI to be one. */
export const isUnheard = ({ selection, providers, prompt }: RepeatFacts): boolean =>
  prompt !== null &&
  findCatalogModel(selection, providers)?.is_ai === false &&
  !providers.model_catalog.some(
    (entry) => entry.is_ai !== false && isEntryUsable(entry, providers),
  );

/** The model that can be asked the same now; null while there is none. */
export function modelForRepeat({
  selection,
  providers,
  prompt,
  isTurnActive,
}: RepeatFacts): ModelSelection | null {
  if (prompt === null || isTurnActive) return null;
  if (findCatalogModel(selection, providers)?.is_ai !== false) return null;
  const model = effectiveDefaultModel(providers);
  const entry = findCatalogModel(model, providers);
  return entry && entry.is_ai !== false && isEntryUsable(entry, providers) ? model : null;
}
