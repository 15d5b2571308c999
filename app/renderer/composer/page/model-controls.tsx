/*
 * Supplies a made-up model catalog and shows the controls for the model, the permission mode and
 * the next action, along with the context meter. Each Foot keeps its own selection and mode, so
 * the rows change independently. The Auto state lives in the parent instead, which hands it to a
 * row as a route object. The catalog and the usage helper are exported for use by other samples.
 */
import { useState } from 'react';
import type { PermissionMode } from '../../../shared/permission-mode';
import type {
  CatalogModel,
  ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import type { AutoRouteOption } from '../models/auto-route-option';
import { ComposerModelControl } from '../models/composer-model-control';
import { ContextMeter } from '../models/context-meter';
import { ModelPicker } from '../models/model-picker';
import { NextActionPills } from '../models/next-action-pills';
import { PermissionModeSelector } from '../models/permission-mode-selector';

const EFFORTS = ['low', 'medium', 'high', 'xhigh'];

/**
 * The facts are spread last and replace the defaults, as the empty list of efforts does for one
 * model below.
 */
const model = (
  provider: string,
  label: string,
  facts: Partial<CatalogModel> = {},
): CatalogModel => {
  // "GPT 6.1" becomes "gpt-6.1". The id depends on the label alone, so labels that differ only in
  // case would share an id.
  const model_id = label.toLowerCase().replaceAll(' ', '-');
  return {
    model_selection: { provider, model_id },
    model_id,
    label,
    provider,
    reasoning_efforts: EFFORTS,
    default_effort: 'medium',
    ...facts,
  };
};

/**
 * Kept as a constant because it is both an entry of the catalog and the first selection of the
 * pickers, which therefore start on a model that exists.
 */
export const OPUS = model('anthropic', 'Claude Opus 5.5', { help: 'For long and hard work' });
/**
 * The entries cover different cases: a model whose provider is set to false, one without efforts,
 * one that is unavailable for a stated reason, and 500 numbered ones that make the list long.
 */
export const PROVIDERS = {
  anthropic: true,
  openai: false,
  openrouter: true,
  google: false as const,
  default_model_selection: OPUS.model_selection,
  model_catalog: [
    model('openai', 'GPT 6.1'),
    OPUS,
    model('anthropic', 'Claude Sonnet 5.5'),
    model('anthropic', 'Claude Haiku 5.5', { reasoning_efforts: [] }),
    model('anthropic', 'Claude Preview', {
      available: false,
      unavailable_reason: 'Your provider account does not include this model.',
    }),
    ...Array.from({ length: 500 }, (_, place) => model('openrouter', `Open model ${place + 1}`)),
  ],
};

const ACTIONS = ['Run all tests', 'Review the changes', 'Open a pull request'].map((label) => ({
  id: label,
  label,
  prompt: `${label}, please.`,
  turnId: 'turn',
  hints: null,
}));

/**
 * Stays pending for two seconds, long enough to see an action in progress.
 */
const wait = () => new Promise((resolve) => setTimeout(resolve, 2000));

/**
 * The window is fixed at 200,000 tokens, so a total of 150,000 is 75 % of it and 210,000 is 105 %,
 * which is past the limit.
 */
export const usage = (total_tokens: number) => ({
  estimate: { total_tokens, context_window_tokens: 200_000 },
  compacted: false,
  turnRevision: null,
  compactionNoticePending: false,
});

const ignore = () => {};

/**
 * Everything but the name is collected in control and spread last onto the model control. The
 * permission selector takes only hostDisabled from it.
 */
function Foot({
  name,
  ...control
}: {
  name: string;
  isFreePlan?: boolean;
  hostDisabled?: boolean;
  autoRoute?: AutoRouteOption;
}) {
  const [selection, setSelection] = useState<ModelSelection>(OPUS.model_selection);
  const [mode, setMode] = useState<PermissionMode>('ask_first');
  return (
    <>
      <p>{name}</p>
      <div className="u-prompt-frame composer-page__foot">
        <PermissionModeSelector
          value={mode}
          onChange={setMode}
          disabled={control.hostDisabled}
          disabledReason="Connect the host before changing this setting."
        />
        <ComposerModelControl
          selection={selection}
          availability={PROVIDERS}
          onChange={setSelection}
          onConnectProvider={ignore}
          onOpenBilling={ignore}
          {...control}
        />
      </div>
    </>
  );
}

export function ModelPickerSamples() {
  const [isAuto, setAuto] = useState(true);
  const [field, setField] = useState<ModelSelection>(OPUS.model_selection);
  // Rebuilt on each render so that active follows the state. The free plan row gets a copy with
  // active fixed to false, though it shares onSelect.
  const autoRoute = {
    active: isAuto,
    label: 'Auto',
    classifier: 'jev',
    onSelect: () => setAuto(true),
  };
  return (
    <>
      <NextActionPills actions={ACTIONS} onSelect={wait} />
      <Foot name="With a provider" />
      <Foot name="Auto" autoRoute={autoRoute} />
      <Foot name="Free plan" isFreePlan autoRoute={{ ...autoRoute, active: false }} />
      <Foot name="Host away" hostDisabled />
      <p>In a form</p>
      <ModelPicker
        variant="field"
        value={field}
        availableProviders={PROVIDERS}
        onChange={setField}
      />
      <p>Context</p>
      <div className="composer-page__row">
        <ContextMeter draft="" />
        {[42_000, 150_000, 185_000, 210_000].map((total) => (
          <ContextMeter key={total} draft="" contextUsage={usage(total)} />
        ))}
      </div>
    </>
  );
}
