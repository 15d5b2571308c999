/*
 * Turns the untyped JSON of the deployment service into `DeploymentRun` objects, using small field
 * parsers that are also exported for other responses. A list is unwrapped, each entry goes through
 * `parseDeploymentRun`, and the results are sorted. A run that lacks one of its five required
 * fields throws, whereas an unusable optional value becomes undefined, false or an empty list.
 * Alternative field names are resolved by presence before validation, so an invalid first value
 * isn't replaced by a valid second one.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { isLoopbackUrl } from '../../../../shared/loopback-url';
import {
  DEPLOYMENT_STATUSES,
  type DeploymentRun,
  type DeploymentStatus,
  type EvidenceLink,
} from './deployment-run';

type ServiceValues = Readonly<Record<string, unknown>>;

/** Returns the first of these fields that has a value. The service may use different names for the same field. */
const getFirstValue = (record: ServiceValues, ...names: string[]): unknown =>
  names.map((name) => record[name]).find((value) => value != null);

export const parseNonEmptyText = (value: unknown): string | undefined =>
  hasText(value) ? value : undefined;

/**
 * Compares strictly, so a value that isn't in the list, or is in different case, gives undefined
 * instead of passing through as an unchecked string.
 */
export const findChoice = <Choice extends string>(choices: readonly Choice[], value: unknown) =>
  choices.find((choice) => choice === value);

export function parseVersionNumber(value: unknown): number | undefined {
  // The type and the digits are checked separately because `Number` alone is too lenient: it turns
  // null and an empty string into 0, and true into 1.
  const isNumber = typeof value === 'number' || (typeof value === 'string' && /^\d+$/.test(value));
  const version = Number(value);
  // Beyond the safe range, different digit strings round to the same number, so such a version is
  // rejected rather than confused with its neighbour.
  return isNumber && Number.isSafeInteger(version) && version >= 0 ? version : undefined;
}

/**
 * `URL.parse` returns null for malformed text, where the `URL` constructor would throw.
 */
const parseUrl = (value: unknown): URL | null => (hasText(value) ? URL.parse(value) : null);

/**
 * Accepts only HTTP and HTTPS, and returns the text as received, not the normalized form of the
 * parsed URL.
 */
function linkUrl(value: unknown): string | undefined {
  return /^https?:$/.test(parseUrl(value)?.protocol ?? '') ? parseNonEmptyText(value) : undefined;
}

function publicUrl(value: unknown): string | undefined {
  const url = parseUrl(value);
  if (!url?.host || url.username || url.password) return;
  // Plain HTTP is only allowed for apps on this computer, because they can't have a trusted certificate.
  const isAllowed =
    url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackUrl(url.href));
  return isAllowed ? parseNonEmptyText(value) : undefined;
}

/**
 * Parses a link, which is either only a URL or an object with a URL and a label. Returns null if the URL isn't valid.
 */
function parseEvidenceLink(entry: unknown, defaultLabel: string): EvidenceLink | null {
  // A bare URL is wrapped in a record, so that both forms take the same path below and the bare
  // one gets the default label.
  const record = isRecord(entry) ? entry : { url: entry };
  const url = linkUrl(getFirstValue(record, 'url', 'href'));
  if (!url) return null;
  const label = parseNonEmptyText(getFirstValue(record, 'label', 'name'));
  return { label: label ?? defaultLabel, url };
}

export function parseDeploymentEvidenceLinks(record: ServiceValues): EvidenceLink[] {
  const evidence = getFirstValue(record, 'evidence_links', 'log_urls', 'evidence');
  const entries: unknown[] = Array.isArray(evidence) ? evidence : [];
  // Labels are assigned before invalid links are filtered out, so the numbers follow the service's
  // list and can have gaps.
  const links = entries
    .map((entry, index) => parseEvidenceLink(entry, `Evidence ${index + 1}`))
    .filter((link) => link !== null);
  const buildLogUrl = linkUrl(record.cloud_build_log_url);
  // URLs are compared as exact text. If the build log is already listed, the existing entry and
  // its label are kept.
  if (buildLogUrl && links.every(({ url }) => url !== buildLogUrl)) {
    links.push({ label: 'Cloud Build', url: buildLogUrl });
  }
  return links;
}

function parseInputNames(value: unknown): string[] {
  const names = (Array.isArray(value) ? value : []).filter((name) => typeof name === 'string');
  // Trimming has to come before the set, or ` B` and `B` would count as two names. For example, `
  // B`, `A`, `B` and an empty string become `A`, `B`.
  return [...new Set(names.map((name) => name.trim()).filter(Boolean))].sort();
}

function parseSavedFiles(value: unknown): DeploymentRun['savedFiles'] {
  const { folder, data_folder } = isRecord(value) ? value : {};
  // The two folders are only useful as a pair here: if either is missing, the whole value is
  // undefined.
  return hasText(folder) && hasText(data_folder) ? { folder, dataFolder: data_folder } : undefined;
}

const parseStatus = (value: unknown) => findChoice<DeploymentStatus>(DEPLOYMENT_STATUSES, value);

export function parseDeploymentRun(value: unknown): DeploymentRun {
  if (!isRecord(value)) throw new Error('The deployment service returned an invalid run.');
  const id = parseNonEmptyText(value.id);
  const projectId = parseNonEmptyText(value.project_id);
  const status = parseStatus(value.status);
  const createdAt = parseNonEmptyText(value.created_at);
  const updatedAt = parseNonEmptyText(value.updated_at);
  // A status outside `DEPLOYMENT_STATUSES` also ends up here, since it parses to undefined. The
  // times are only checked for text, not for being valid dates.
  if (!id || !projectId || !status || !createdAt || !updatedAt) {
    throw new Error('The deployment service returned an incomplete run.');
  }
  return {
    id,
    projectId,
    status,
    createdAt,
    updatedAt,
    projectName: parseNonEmptyText(value.project_name),
    sourceDigest: parseNonEmptyText(value.source_sha256),
    commitSha: parseNonEmptyText(getFirstValue(value, 'commit_sha', 'git_head')),
    stageDetail: parseNonEmptyText(value.stage_detail),
    failureStage: parseStatus(value.failure_stage),
    recoveryAction: findChoice(['redeploy', 'publish'], value.recovery_action),
    runnerOutput: parseNonEmptyText(value.runner_output),
    error: parseNonEmptyText(getFirstValue(value, 'error', 'failure_detail')),
    evidenceLinks: parseDeploymentEvidenceLinks(value),
    cloudRunUri: publicUrl(getFirstValue(value, 'cloud_run_uri', 'live_url')),
    cloudRunRevision: parseNonEmptyText(value.cloud_run_revision),
    platformUrl: publicUrl(value.platform_url),
    platformUrlExpected: value.platform_url_expected === true,
    productionUrl: publicUrl(value.production_url),
    deployed: value.deployed === true,
    cancelRequested: value.cancel_requested === true,
    reconciliationDetail: parseNonEmptyText(value.reconciliation_detail),
    targetLocked: value.target_locked === true,
    providerCleanupAvailable: value.provider_cleanup_available === true,
    inputState: findChoice(['required'], getFirstValue(value, 'input_state', 'inputState')),
    inputNames: parseInputNames(getFirstValue(value, 'input_names', 'inputNames')),
    environmentVerifiedVersion: parseVersionNumber(value.environment_verified_version),
    savedFiles: parseSavedFiles(value.saved_files),
  };
}

/** Parses a list of deployments and sorts the newest first. Throws if one of them is invalid. */
export function parseDeploymentRunList(value: unknown): DeploymentRun[] {
  const runs = isRecord(value) ? getFirstValue(value, 'runs', 'deployments', 'items') : value;
  if (!Array.isArray(runs)) {
    throw new Error('The deployment service returned an invalid run list.');
  }
  const getTime = ({ createdAt }: DeploymentRun) => Date.parse(createdAt);
  // If a date can't be parsed, the difference is NaN, which `|| 0` turns into a tie. `map` has
  // created a new array, so sorting leaves the service's list untouched.
  return runs.map(parseDeploymentRun).sort((a, b) => getTime(b) - getTime(a) || 0);
}
