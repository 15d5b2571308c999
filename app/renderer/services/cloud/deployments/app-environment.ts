import { isRecord } from '../../../../../base/common/is-record';
import type { DeploymentRun } from './deployment-run';
import {
  findChoice,
  parseDeploymentRun,
  parseNonEmptyText,
  parseVersionNumber,
} from './read-deployments';

/** An environment variable of a published app. The service never sends its value. */
export interface EnvironmentVariable {
  name: string;
  required: boolean;
  source: 'generated' | 'user' | 'provisioned';
  configured: boolean;
  provider?: string;
}

export interface EnvironmentModule {
  service: string;
  variables: EnvironmentVariable[];
}

export interface EnvironmentInventory {
  projectId: string;
  /**
   * The version of the environment values with which the app was last published successfully. Each change of the values
   * creates a new version.
   */
  verifiedVersion?: number;
  unverifiedCandidateVersion?: number;
  requirementsSha?: string;
  modules: EnvironmentModule[];
}

interface EnvironmentUpdateResult {
  configuredNames: string[];
  /**
   * The deployment that applies the new environment variables. Null if the app is offline, because the variables are
   * then only stored.
   */
  deployment: DeploymentRun | null;
}

const createError = (part: string) =>
  new Error(`The deployment service returned an invalid environment ${part}.`);

function readVariable(value: unknown): EnvironmentVariable {
  const name = isRecord(value) && parseNonEmptyText(value.name);
  if (!isRecord(value) || !name) throw createError('variable');
  const source = findChoice(['generated', 'user', 'provisioned'], value.source);
  if (!source) throw createError('source');
  return {
    name,
    source,
    required: value.required === true,
    configured: value.configured === true,
    provider: parseNonEmptyText(value.provider),
  };
}

function readModule(value: unknown): EnvironmentModule {
  const service = isRecord(value) && parseNonEmptyText(value.service ?? value.name);
  if (!isRecord(value) || !service || !Array.isArray(value.variables)) throw createError('module');
  return { service, variables: value.variables.map(readVariable) };
}

export function parseEnvironmentInventory(value: unknown): EnvironmentInventory {
  const projectId = isRecord(value) && parseNonEmptyText(value.project_id);
  if (!isRecord(value) || !projectId || !Array.isArray(value.modules))
    throw createError('inventory');
  return {
    projectId,
    verifiedVersion: parseVersionNumber(value.verified_version ?? value.version),
    unverifiedCandidateVersion: parseVersionNumber(value.unverified_candidate_version),
    requirementsSha: parseNonEmptyText(value.requirements_sha),
    modules: value.modules.map(readModule),
  };
}

export function parseEnvironmentUpdate(value: unknown): EnvironmentUpdateResult {
  if (!isRecord(value)) throw createError('update');
  const names = Array.isArray(value.configured_names) ? value.configured_names : [];
  return {
    configuredNames: names.filter((name) => typeof name === 'string'),
    deployment: value.deployment === null ? null : parseDeploymentRun(value.deployment ?? value),
  };
}
