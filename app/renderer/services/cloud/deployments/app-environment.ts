import { isRecord } from '../../../../../base/common/is-record';
import type { DeploymentRun } from './deployment-run';
import { oneOf, parseDeploymentRun, textOf, versionNumberOf } from './read-deployments';

/** What is known of a variable of a published app; its value never leaves the service. */
export interface EnvironmentVariable {
  name: string;
  required: boolean;
  source: 'generated' | 'user' | 'provisioned';
  configured: boolean;
  /** Who made the value, where the user didn't. */
  provider?: string;
}

export interface EnvironmentModule {
  service: string;
  variables: EnvironmentVariable[];
}

export interface EnvironmentInventory {
  projectId: string;
  /** The values with which the app went live last. */
  verifiedVersion?: number;
  /** Newer ones, with which it did not. */
  unverifiedCandidateVersion?: number;
  requirementsSha?: string;
  modules: EnvironmentModule[];
}

interface EnvironmentUpdateResult {
  configuredNames: string[];
  /** Null where the values are only kept for the next publish, as the app is offline. */
  deployment: DeploymentRun | null;
}

const invalid = (what: string) =>
  new Error(`The deployment service returned an invalid environment ${what}.`);

function readVariable(value: unknown): EnvironmentVariable {
  const name = isRecord(value) && textOf(value.name);
  if (!isRecord(value) || !name) throw invalid('variable');
  const source = oneOf(['generated', 'user', 'provisioned'], value.source);
  if (!source) throw invalid('source');
  return {
    name,
    source,
    required: value.required === true,
    configured: value.configured === true,
    provider: textOf(value.provider),
  };
}

function readModule(value: unknown): EnvironmentModule {
  const service = isRecord(value) && textOf(value.service ?? value.name);
  if (!isRecord(value) || !service || !Array.isArray(value.variables)) throw invalid('module');
  return { service, variables: value.variables.map(readVariable) };
}

export function parseEnvironmentInventory(value: unknown): EnvironmentInventory {
  const projectId = isRecord(value) && textOf(value.project_id);
  if (!isRecord(value) || !projectId || !Array.isArray(value.modules)) throw invalid('inventory');
  return {
    projectId,
    verifiedVersion: versionNumberOf(value.verified_version ?? value.version),
    unverifiedCandidateVersion: versionNumberOf(value.unverified_candidate_version),
    requirementsSha: textOf(value.requirements_sha),
    modules: value.modules.map(readModule),
  };
}

export function parseEnvironmentUpdate(value: unknown): EnvironmentUpdateResult {
  if (!isRecord(value)) throw invalid('update');
  const names = Array.isArray(value.configured_names) ? value.configured_names : [];
  return {
    configuredNames: names.filter((name) => typeof name === 'string'),
    deployment: value.deployment === null ? null : parseDeploymentRun(value.deployment ?? value),
  };
}
