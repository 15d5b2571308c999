/** The statuses of a deployment, in the order of its stages. */
export const DEPLOYMENT_STATUSES = [
  'queued',
  'preparing',
  'building',
  'deploying',
  'verifying',
  'reconciling',
  'live',
  'failed',
  'cancelled',
] as const;
export type DeploymentStatus = (typeof DEPLOYMENT_STATUSES)[number];

export interface EvidenceLink {
  label: string;
  url: string;
}

/** One attempt to publish a project at its address. */
export interface DeploymentRun {
  id: string;
  projectId: string;
  projectName?: string;
  status: DeploymentStatus;
  sourceDigest?: string;
  commitSha?: string;
  stageDetail?: string;
  failureStage?: DeploymentStatus;
  recoveryAction?: 'redeploy' | 'publish';
  /** The log of the build and the deployment. */
  runnerOutput?: string;
  error?: string;
  evidenceLinks: EvidenceLink[];
  cloudRunUri?: string;
  cloudRunRevision?: string;
  platformUrl?: string;
  /** Whether the platform still has to assign an address after the deployment has gone live. */
  platformUrlExpected: boolean;
  productionUrl?: string;
  deployed: boolean;
  cancelRequested: boolean;
  reconciliationDetail?: string;
  /** Whether the version is protected, so that it can't be taken offline. */
  targetLocked: boolean;
  /** Whether the user can delete the resources that a failed deployment left with the hosting provider. */
  providerCleanupAvailable: boolean;
  inputState?: 'required';
  inputNames: string[];
  environmentVerifiedVersion?: number;
  /**
   * `folder` contains files that an earlier version of the published app has saved. `dataFolder` is shared by all
   * versions of the app.
   */
  savedFiles?: { folder: string; dataFolder: string };
  createdAt: string;
  updatedAt: string;
}

/** How many projects the account may publish. */
export interface PublishAllowance {
  plan_name: string;
  /** How many projects the account may publish, or null if there is no limit. */
  limit: number | null;
  /** How many more projects can be published. */
  available: number;
  projects: { project_id: string; project_name: string }[];
}

const ACTIVE: readonly DeploymentStatus[] = DEPLOYMENT_STATUSES.slice(0, 6);

export const isDeploymentActive = (run: Pick<DeploymentRun, 'status'> | null | undefined) =>
  run != null && ACTIVE.includes(run.status);

export const isPublished = ({ status, deployed }: DeploymentRun): boolean =>
  status === 'live' && deployed;

/** Returns the address of a published deployment. */
export const getPublicUrl = (run: DeploymentRun): string | undefined =>
  run.platformUrlExpected ? run.productionUrl : run.cloudRunUri;
