import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import { deploymentStatusText, deploymentVersionLabel } from './run-texts';

/** What a run has printed so far. */
export function PublishLogsDialog({
  run,
  onClose,
}: {
  /** Null while none is asked for. */
  run: DeploymentRun | null;
  onClose(): void;
}) {
  const shown = useLastShown(run);
  return (
    <Dialog open={run !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="publish-logs">
        <DialogHeader>
          <DialogTitle>Publish logs</DialogTitle>
          <DialogDescription>
            {shown
              ? `${deploymentVersionLabel(shown)} · ${deploymentStatusText(shown)}`
              : 'Publish output'}
          </DialogDescription>
        </DialogHeader>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
        <pre className="publish-log" tabIndex={0}>
          {shown?.runnerOutput?.trimStart() ?? 'No publish output is available yet.'}
        </pre>
      </DialogContent>
    </Dialog>
  );
}
