/*
 * Draws one subagent as a row in the list of background work. The run supplies the status, title,
 * description and times, while the model catalog turns its model ID into a label. Stopping goes
 * through `useStopDelegatedAgent`, whose error appears as a banner inside the row, with a retry
 * that calls the same stop function.
 */
import { ErrorBanner, ProviderLogo } from '../../kit';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import {
  getDisplayedProvider,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { ActivityAvatar } from '../../transcript/turn/activity-avatar';
import { getAgentIcon } from '../../transcript/turn/agent-icon';
import { isQueuedOrRunning } from './activity-status';
import { capitalize, cleanSubagentRole, getSubagentTitle } from './activity-texts';
import { BackgroundActivityRow } from './background-activity-row';
import { useStopDelegatedAgent } from './use-stop-delegated-agent';

const PROVIDERS: Readonly<Record<string, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
  openrouter: 'OpenRouter',
  'built-in': 'Built in',
};

interface RunMetaProps {
  run: DelegationRun;
  modelCatalog: ProviderAvailability;
}

/** Shows the model and role of a subagent. The tooltip also names the provider of the model. */
function RunMeta({ run, modelCatalog }: RunMetaProps) {
  const { model_id, role } = run;
  // Compares provider and model ID together, so an equal ID at another provider doesn't match.
  const catalogEntry = modelCatalog.model_catalog.find(
    ({ model_selection: model }) => model.provider === run.provider && model.model_id === model_id,
  );
  const provider = catalogEntry ? getDisplayedProvider(catalogEntry) : run.provider;
  const model = catalogEntry?.label ?? model_id;
  // Falls back from the name to the raw provider ID and drops missing parts: `openai` with the
  // label “X” gives “OpenAI - X”, a run without a provider just the model.
  const hint = [PROVIDERS[provider ?? ''] ?? provider, model].filter(Boolean).join(' - ');
  return (
    <>
      {model && (
        <span title={hint}>
          <ProviderLogo provider={provider} size={12} />
          {model}
        </span>
      )}
      {role && <span>{capitalize(cleanSubagentRole(role))}</span>}
    </>
  );
}

export const SubagentStopErrorBanner = ({ error, onRetry }: { error: string; onRetry(): void }) => (
  <ErrorBanner title={error} action={{ label: 'Retry', onClick: onRetry }} />
);

interface SubagentActivityRowProps extends RunMetaProps {
  onOpen(): void;
  /** Loads the subagent's conversation in advance. */
  onPrefetch(conversationId: string): void;
}

/** A subagent in the list of background work. */
export function SubagentActivityRow({
  run,
  modelCatalog,
  onOpen,
  onPrefetch,
}: SubagentActivityRowProps) {
  const { pending, error, stop } = useStopDelegatedAgent(run);
  const { child_conversation_id: childId, created_at, updated_at } = run;
  // Uses `||`, not `??`, so an empty preview gives way to the summary, and an empty summary to the
  // error.
  const description = run.task_preview || run.summary || run.error || '';
  const title = getSubagentTitle(run);
  // An active run has no end time; for an ended one, the last update counts as the end. Without a
  // child conversation there is nothing to open or prefetch, so opening is disabled.
  return (
    <BackgroundActivityRow
      activity={{
        status: run.status,
        title,
        description,
        descriptionText: description,
        meta: <RunMeta run={run} modelCatalog={modelCatalog} />,
        avatar: <ActivityAvatar icon={getAgentIcon(run.role ?? '', title)} seed={run.id} />,
        start: created_at,
        end: isQueuedOrRunning(run.status) ? null : updated_at,
      }}
      open={{ onOpen, disabled: !childId, prefetch: () => childId && onPrefetch(childId) }}
      stop={stop && { pending, action: stop }}
    >
      {error && stop && <SubagentStopErrorBanner error={error} onRetry={stop} />}
    </BackgroundActivityRow>
  );
}
