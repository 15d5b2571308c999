import {
  type CatalogModel,
  isCatalogModelUsable,
  isSameModel,
  type ModelSelection,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { type ModelGroup, modelRowTitle, needsProviderConnection } from './model-groups';
import type { PickerRow } from './windowed-rows';

export interface ModelChoice {
  value: ModelSelection;
  availableProviders: ProviderAvailability;
  /** Whether the list marks the selected model. It doesn't while another choice, such as Auto, is active. */
  selectionActive: boolean;
  onChoose(selection: ModelSelection): void;
  /** Called with the provider that the user wants to connect. Not set if the user can't connect providers here. */
  onConnect?(provider: string): void;
}

export function createModelRow(entry: CatalogModel, choice: ModelChoice): PickerRow {
  const { model_selection, label } = entry;
  const isSelectable = isCatalogModelUsable(entry, choice.availableProviders);
  const title = modelRowTitle(entry, isSelectable);
  return {
    id: `${entry.provider}:${entry.model_id}`,
    label,
    title,
    isSelected: choice.selectionActive && isSameModel(model_selection, choice.value),
    disabledReason: isSelectable ? undefined : title,
    onChoose: () => choice.onChoose(model_selection),
  };
}

/** Returns rows for the models of a provider, or a single row “Connect” if it has to be connected first. */
export function createModelRows(group: ModelGroup, choice: ModelChoice): PickerRow[] {
  const { onConnect } = choice;
  if (onConnect && needsProviderConnection(group, choice.availableProviders)) {
    return [
      {
        id: `connect:${group.provider}`,
        label: 'Connect',
        title: `Connect ${group.label} in Settings`,
        onChoose: () => onConnect(group.provider),
      },
    ];
  }
  return group.models.map((entry) => createModelRow(entry, choice));
}
