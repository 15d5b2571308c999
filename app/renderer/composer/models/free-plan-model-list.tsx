/*
 * Shows the models of the free plan as one flat list instead of a submenu for each provider. The
 * groups are turned into rows in their given order and passed to the windowed list, with the plan
 * notice and additional rows above and the effort control below.
 */
import type { ReactNode } from 'react';
import { Button, ProviderLogo } from '../../kit';
import { isCatalogModelUsable } from '../../services/cloud/credentials/model-selection';
import { type ModelGroup, needsProviderConnection } from './model-groups';
import { createModelRow, type ModelChoice } from './model-rows';
import { type PickerRow, WindowedRows } from './windowed-rows';

/** Returns a row for each available model, and a "Connect" row for each provider that isn't connected. */
function createFreePlanRows(groups: readonly ModelGroup[], choice: ModelChoice): PickerRow[] {
  const { availableProviders, onConnect } = choice;
  return groups.flatMap((group) => {
    const icon = <ProviderLogo provider={group.provider} size={16} />;
    // Checked first, because such a group has no usable model: it gives a single row for
    // connecting instead of its models.
    if (needsProviderConnection(group, availableProviders)) {
      // Without a way to connect, the provider is left out entirely.
      if (!onConnect) return [];
      const { provider, label } = group;
      return {
        id: `connect:${provider}`,
        label: `Connect ${label}`,
        icon,
        onChoose: () => onConnect(provider),
      };
    }
    // Unusable models are omitted rather than shown as disabled. The provider's logo is added to
    // each row, because the list has no headings that separate the providers.
    return group.models
      .filter((entry) => isCatalogModelUsable(entry, availableProviders))
      .map((entry) => ({ ...createModelRow(entry, choice), icon }));
  });
}

interface FreePlanModelListProps {
  groups: readonly ModelGroup[];
  choice: ModelChoice;
  additionalRows?: ReactNode;
  /** Called when the user wants to upgrade. Absent if no plan can be bought. */
  onUpgrade?(): void;
  /**
   * The picker passes false here while Auto is active, so nothing is shown below the list.
   */
  effort: ReactNode;
}

export function FreePlanModelList({
  groups,
  choice,
  additionalRows,
  onUpgrade,
  effort,
}: FreePlanModelListProps) {
  return (
    <section aria-label="Free plan models">
      <div className="u-model-picker__plan">
        <p>
          <strong>You are on the Free plan.</strong>
          Want to use Frontier models?
        </p>
        {onUpgrade && (
          <Button variant="outline" size="sm" onClick={onUpgrade}>
            Upgrade
          </Button>
        )}
      </div>
      {additionalRows}
      <div className="u-model-picker__flat">
        <WindowedRows rows={createFreePlanRows(groups, choice)} label="Models" />
      </div>
      {effort}
    </section>
  );
}
