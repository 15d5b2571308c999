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
import { getProviderLabel, groupCatalogByProvider } from './model-groups';
import { ModelList } from './model-list';
import { TwoViewPanel } from './picker-views';

export interface ModelPickerChoices {
  value: ModelSelection;
  availableProviders: ProviderAvailability;
  onChange(selection: ModelSelection): void;
  /** Called instead of `onChange` if only the effort changes. */
  onEffortChange?(selection: ModelSelection): void;
  /** Called with the provider that the user wants to connect. Not set if the user can't connect providers here. */
  onConnectProvider?(provider: string): void;
  onOpenBilling?(): void;
  isFreePlan?: boolean;
  /** Whether the picker belongs to the composer or to a field in a form. */
  variant?: 'composer' | 'field';
  /** Whether the service chooses the model. */
  autoActive?: boolean;
  /** Returns rows that are shown above the models. */
  additionalModels?(close: () => void): ReactNode;
  selectionActive?: boolean;
}

/** The content of an open model picker. */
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
      providerLabel={getProviderLabel(provider)}
      modelLabel={modelLabel(value, availableProviders)}
      model={findCatalogModel(value, availableProviders)}
      value={value}
      onChange={onEffortChange}
      onChooseModel={onChooseModel}
    />
  );
  const createListProps = (afterChoice: () => void) => ({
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

  if (variant === 'field') return <ModelList {...createListProps(close)} />;
  if (isFreePlan) {
    const upgrade = () => {
      close();
      onOpenBilling?.();
    };
    return (
      <FreePlanModelList
        {...createListProps(close)}
        onUpgrade={onOpenBilling && upgrade}
        effort={!autoActive && effortCard()}
      />
    );
  }
  return (
    <TwoViewPanel
      startsWithSecond={autoActive}
      first={effortCard}
      second={(showEffort) => <ModelList {...createListProps(showEffort)} />}
    />
  );
}
