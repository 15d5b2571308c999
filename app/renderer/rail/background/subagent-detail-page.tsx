/*
 * Shows one subagent on a page of its own, with any stop error above the transcript. The page
 * calls `useStopDelegatedAgent` itself, so its pending and error state is separate from that of
 * the row in the list.
 */
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { getSubagentTitle } from './activity-texts';
import { BackgroundActivityPage } from './background-activity-page';
import { SubagentStopErrorBanner } from './subagent-activity-row';
import { SubagentTranscript } from './subagent-transcript';
import { useStopDelegatedAgent } from './use-stop-delegated-agent';

interface SubagentDetailPageProps {
  run: DelegationRun;
  onBack(): void;
}

/** The page of a single subagent, with its conversation. */
export function SubagentDetailPage({ run, onBack }: SubagentDetailPageProps) {
  // `stop` is null once the run has ended or while it has no child conversation; the page then
  // gets no stop action and shows no banner.
  const { pending, error, stop } = useStopDelegatedAgent(run);
  return (
    <BackgroundActivityPage
      title={getSubagentTitle(run)}
      status={run.status}
      stop={stop && { pending, action: stop }}
      onBack={onBack}
    >
      {error && stop && <SubagentStopErrorBanner error={error} onRetry={stop} />}
      <SubagentTranscript run={run} />
    </BackgroundActivityPage>
  );
}
