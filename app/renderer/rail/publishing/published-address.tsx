/*
 * Shows the address of the published app with buttons to copy it, open it and take the app
 * offline. The component keeps no state: the run and the context decide what is enabled, and
 * clicks go to the handlers of the panel. Until there is an address, the same buttons stay in
 * place but are disabled with a reason, so the layout doesn't jump.
 */
import { Copy, Globe, Trash2 } from 'lucide-react';
import { IconButton } from '../../kit';
import { type DeploymentRun, getPublicUrl } from '../../services/cloud/deployments/deployment-run';
import { CopyButton } from '../../transcript/copy-button';
import type { RunHandlers } from './publish-history';
import { getUnpublishDisabledReason, type PublishingActivity } from './run-texts';

const PREPARED = 'The published URL is still being prepared.';
const NO_PREVIEW =
  'Your app’s address is being prepared. Preview will be available when it is ready.';

/** The address of the published app. During the first publish, it says that the address is being prepared. */
export function PublishedAppAddress({
  run,
  context,
  onOpenPreview,
  onEnd,
}: Pick<RunHandlers, 'onOpenPreview' | 'onEnd'> & {
  /**
   * Undefined during a first publish, when no run is live yet.
   */
  run: DeploymentRun | undefined;
  context: PublishingActivity;
}) {
  // Empty without a run, and also for a run that has no address yet. Both cases show the
  // placeholder.
  const url = run && getPublicUrl(run);
  // The reason why unpublishing isn't possible now; undefined means that it is.
  const refusal = getUnpublishDisabledReason(run, context);
  // `onEnd` is null for members who don't own the project, which removes the delete button
  // altogether instead of disabling it. For owners, the button needs both a run and no refusal.
  // The checks of `url` and `run` in the click handlers also tell TypeScript that the values
  // exist.
  return (
    <section aria-label="Published URL">
      <h3 className="publish-panel__heading">Published URL</h3>
      <div className="published-address">
        {url ? (
          <span className="published-address__url">
            <button type="button" onClick={() => onOpenPreview(url)}>
              {url}
            </button>
          </span>
        ) : (
          <span>Preparing your app’s address…</span>
        )}
        {url ? (
          <CopyButton
            text={url}
            label="Copy published URL"
            copiedLabel="Published URL copied"
            tooltipSide="bottom"
            className="icon-button"
          />
        ) : (
          <IconButton icon={Copy} title="Copy published URL" disabled disabledReason={PREPARED} />
        )}
        <IconButton
          icon={Globe}
          title="Open preview"
          disabled={!url}
          disabledReason={NO_PREVIEW}
          onClick={() => url && onOpenPreview(url)}
        />
        {onEnd && (
          <IconButton
            icon={Trash2}
            title="Delete published app"
            disabled={!run || refusal !== undefined}
            disabledReason={refusal}
            onClick={() => run && onEnd(run)}
          />
        )}
      </div>
      <p className="publish-panel__note">
        This address works while Vostrel is running on this computer. The five apps that were
        visited last keep running. Others stop after 15 minutes without a visit, and start again at
        the next visit.
      </p>
    </section>
  );
}
