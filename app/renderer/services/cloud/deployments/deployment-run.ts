/** What becomes of a publish, in the order of its stages. */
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

/** One attempt to bring a project to its address. */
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
  /** The log of building and publishing. */
  runnerOutput?: string;
  error?: string;
  evidenceLinks: EvidenceLink[];
  cloudRunUri?: string;
  cloudRunRevision?: string;
  platformUrl?: string;
  /** The run gets an address of the platform after it went live. */
  platformUrlExpected: boolean;
  productionUrl?: string;
  deployed: boolean;
  cancelRequested: boolean;
  reconciliationDetail?: string;
  /** The version is protected from being taken offline. */
  targetLocked: boolean;
  /** What a failed publish left behind can be removed, which unlocks the target. */
  providerCleanupAvailable: boolean;
  inputState?: 'required';
  inputNames: string[];
  environmentVerifiedVersion?: number;
  /** The folder with what the version had saved beside its code, and the one in which apps save what lasts. */
  savedFiles?: { folder: string; dataFolder: string };
  createdAt: string;
  updatedAt: string;
}

/** How many projects the account may have published. */
export interface PublishAllowance {
  plan_name: string;
  /** Null for no limit. */
  limit: number | null;
  /** How many more there may be. */
  available: number;
  projects: { project_id: string; project_name: string }[];
}

const ACTIVE: readonly DeploymentStatus[] = DEPLOYMENT_STATUSES.slice(0, 6);

export const isDeploymentActive = (run: Pick<DeploymentRun, 'status'> | null | undefined) =>
  run != null && ACTIVE.includes(run.status);

export const isPublished = ({ status, deployed }: DeploymentRun): boolean =>
  status === 'live' && deployed;

/** Where a published run is found. */
export const publicUrlOf = (run: DeploymentRun): string | undefined =>
  run.platformUrlExpected ? run.productionUrl : run.cloudRunUri;
