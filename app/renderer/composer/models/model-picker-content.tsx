import { type ReactNode, useMemo } from 'react';
import {
  findCatalogModel,
  type ModelSelection,
  modelLabel,
  modelProviderOf,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { FreePlanModelList } from './free-plan-model-list';
import { ModelEffortCard } from './model-effort-card';
import { groupCatalogByProvider, providerPickerLabel } from './model-groups';
import { ModelList } from './model-list';
import { PickerViews } from './picker-views';

export interface ModelPickerChoices {
  value: ModelSelection;
  availableProviders: ProviderAvailability;
  onChange(selection: ModelSelection): void;
  /** For a change of the effort alone. */
  onEffortChange?(selection: ModelSelection): void;
  /** Absent where there are no settings to lead to. */
  onConnectProvider?(provider: string): void;
  onOpenBilling?(): void;
  isFreePlan?: boolean;
  /** In the composer, or as a field of a form. */
  variant?: 'composer' | 'field';
  /** The service chooses the model. */
  autoActive?: boolean;
  /** Stand above the models. */
  additionalModels?(close: () => void): ReactNode;
  /** Whether the model is marked, and its provider open at first. */
  selectionActive?: boolean;
}

/** What an open model picker holds. */
export function ModelPickerContent({
  close,
  value,
  availableProviders,
  onChange,
  onEffortChange = onChange,
  onConnectProvider,
  onOpenBilling,
  isFreePlan = false,
  variant = 'composer',
  autoActive = false,
  additionalModels,
  selectionActive = true,
}: ModelPickerChoices & { close(): void }) {
  const groups = useMemo(() => groupCatalogByProvider(availableProviders), [availableProviders]);
  const provider = modelProviderOf(value, availableProviders);
  const effortCard = (onChooseModel?: () => void) => (
    <ModelEffortCard
      provider={provider}
      providerLabel={providerPickerLabel(provider)}
      modelLabel={modelLabel(value, availableProviders)}
      model={findCatalogModel(value, availableProviders)}
      value={value}
      onChange={onEffortChange}
      onChooseModel={onChooseModel}
    />
  );
  const listOf = (afterChoice: () => void) => ({
    groups,
    additionalRows: additionalModels?.(close),
    choice: {
      value,
      availableProviders,
      selectionActive,
      onChoose(selection: ModelSelection) {
        onChange(selection);
        afterChoice();
      },
      onConnect:
        onConnectProvider &&
        ((provider: string) => {
          close();
          onConnectProvider(provider);
        }),
    },
  });

  if (variant === 'field') return <ModelList {...listOf(close)} />;
  if (isFreePlan) {
    const upgrade = () => {
      close();
      onOpenBilling?.();
    };
    return (
      <FreePlanModelList
        {...listOf(close)}
        onUpgrade={onOpenBilling && upgrade}
        effort={!autoActive && effortCard()}
      />
    );
  }
  return (
    <PickerViews
      startsWithSecond={autoActive}
      first={effortCard}
      second={(showEffort) => <ModelList {...listOf(showEffort)} />}
    />
  );
}
