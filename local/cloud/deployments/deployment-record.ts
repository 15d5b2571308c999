import type { Deployment } from './deployment-store';

interface DeploymentView {
  projectName: string;
  /** Where the project is published. */
  address: string | null;
  log: string;
  /** Where that is which the version had saved beside its code, and where what it saves lasts. */
  savedFiles?: { folder: string; data_folder: string } | undefined;
}

const LONGEST_LOG = 64 * 1024;
/** A live app has printed more, of which the cause of a crash may be far from the end. */
const LONGEST_LIVE_LOG = 256 * 1024;

/** A run as the project's members see it. */
export const createDeploymentRecord = (
  deployment: Deployment,
  { projectName, address, log, savedFiles }: DeploymentView,
) => ({
  id: deployment.id,
  project_id: deployment.project_id,
  project_name: projectName,
  status: deployment.status,
  commit_sha: deployment.commit_sha,
  failure_stage: deployment.failure_stage,
  error: deployment.error,
  stage_detail: deployment.missing,
  runner_output: log.slice(deployment.is_deployed ? -LONGEST_LIVE_LOG : -LONGEST_LOG) || null,
  cloud_run_uri: deployment.is_deployed ? address : null,
  deployed: deployment.is_deployed === 1,
  ...(deployment.awaited_names && {
    input_state: 'required',
    input_names: JSON.parse(deployment.awaited_names),
  }),
  ...(deployment.status === 'live' && {
    environment_verified_version: deployment.environment_version,
  }),
  ...(savedFiles && { saved_files: savedFiles }),
  cancel_requested: deployment.is_cancelled === 1,
  created_at: deployment.created_at,
  updated_at: deployment.updated_at,
});
