/*
 * Shows the folders that hold files saved by earlier versions of the app, each with a button that
 * copies its path.
 */
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import { CopyButton } from '../../transcript/copy-button';

/**
 * Returns a bare `dt` and `dd` pair, so it has to be placed inside a `dl`.
 */
const SavedFolder = ({ title, path }: { title: string; path: string }) => (
  <>
    <dt>{title}</dt>
    <dd>
      <span>{path}</span>
      <CopyButton
        text={path}
        label="Copy path"
        copiedLabel="Path copied"
        tooltipSide="bottom"
        className="icon-button"
      />
    </dd>
  </>
);

export function FilesFromEarlierDeployments({
  deployments,
}: {
  deployments: readonly DeploymentRun[];
}) {
  // Only the first deployment with saved files counts, so the order of the list decides which
  // folders are shown.
  const saved = deployments.find(({ savedFiles }) => savedFiles)?.savedFiles;
  if (!saved) return null;
  return (
    <section aria-label="Saved files">
      <h3 className="publish-panel__heading">Saved files</h3>
      <dl className="saved-files">
        <SavedFolder title="Files from an earlier app version" path={saved.folder} />
        <SavedFolder title="Data shared by all app versions (DATA_DIR)" path={saved.dataFolder} />
      </dl>
    </section>
  );
}
