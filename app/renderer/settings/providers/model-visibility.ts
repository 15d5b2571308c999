/*
 * Turns the flat model catalog into groups for the settings page and finds the model that must
 * stay enabled, if there is one. The enabled models are collected across all providers before
 * grouping, because the limit applies to the whole list and not to each group.
 */
import {
  type CatalogModel,
  getDisplayedProvider,
} from '../../services/cloud/credentials/model-selection';

const PROVIDER_NAMES: Readonly<Record<string, string>> = {
  anthropic: 'Claude',
  openai: 'OpenAI',
  openrouter: 'OpenRouter',
  'built-in': 'Built in',
};

export interface ModelChoice extends Pick<CatalogModel, 'label'> {
  id: string;
  help: string;
  isEnabled: boolean;
  /** Whether this is the only enabled model, which can't be disabled. */
  isLast: boolean;
}

export interface ModelGroup {
  provider: string;
  heading: string;
  models: ModelChoice[];
}

/** Groups the models by provider, in the order of the catalog. */
export function groupModelsByProvider(
  models: readonly CatalogModel[],
  isEnabled: (model: CatalogModel) => boolean,
): ModelGroup[] {
  const enabled = models.filter(isEnabled);
  // A `Map` keeps insertion order, so a group's place is set by its first model: openai,
  // anthropic, openai gives OpenAI, then Claude.
  const groups = new Map<string, ModelGroup>();
  for (const model of models) {
    const { model_id, label, help } = model;
    const provider = getDisplayedProvider(model);
    // A provider without a display name is shown under its id.
    const heading = PROVIDER_NAMES[provider] ?? provider;
    const group = groups.get(provider) ?? { provider, heading, models: [] };
    groups.set(provider, group);
    const isLast = enabled.length === 1 && enabled[0] === model;
    group.models.push({
      id: model_id,
      label,
      help: [help, isLast && 'Keep at least one model enabled.'].filter(Boolean).join(' '),
      isEnabled: enabled.includes(model),
      isLast,
    });
  }
  return [...groups.values()];
}
