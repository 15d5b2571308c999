import type { Deployment } from './deployment-store';

interface DeploymentView {
  projectName: string;
  /** The address at which the project is published. */
  address: string | null;
  log: string;
  /**
   * The folders with the files that the app has stored: `folder` for this version, and `data_folder` for all versions.
   */
  savedFiles?: { folder: string; data_folder: string } | undefined;
}

const MAX_LOG_LENGTH = 64 * 1024;
/**
 * The maximum length of a live app's log. It is longer than that of a build, because a live app prints more, and the
 * cause of a crash may be far from the end.
 */
const MAX_LIVE_LOG_LENGTH = 256 * 1024;

/** Returns a deployment in the form in which the project's members receive it. */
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
  runner_output: log.slice(deployment.is_deployed ? -MAX_LIVE_LOG_LENGTH : -MAX_LOG_LENGTH) || null,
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
