/*
 * Checks and normalizes preview configurations before they are saved or used. Validation goes from
 * the folder to the command, the environment, the expected URL and the readiness check, and stops
 * at the first error. Later steps use earlier results: the readiness check falls back to the
 * expected URL in its normalized form. Problems are returned as `Validated` values instead of
 * being thrown. Normalization for saving is separate: it trims text and drops properties but
 * reports no errors, so it doesn't replace validation.
 */
import { isAbsolute } from 'node:path';
import { canonicalPathIdentity } from '../../../../../../base/node/canonical-path';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import { isFolder } from '../../../../../../base/node/is-folder';
import { isLoopbackPreviewHost } from '../../../../../shared/loopback-url';
import { type BrowserError, normalizeAndValidateLoopbackUrl } from '../../../contract/browser-url';
import type { PreviewConfig, PreviewReadinessCheck } from '../../../contract/previews';

/**
 * Exactly one of the two properties is set. The optional `undefined` on the other side lets
 * callers test `error` and then use `value` without a cast.
 */
export type Validated<Value> =
  { value: Value; error?: undefined } | { value?: undefined; error: BrowserError };

/** Environment variables with which a configuration could inject code into the program that it starts. */
const DENIED_VARIABLES = new Set([
  'PATH',
  'NODE_OPTIONS',
  'PYTHONPATH',
  'PYTHONSTARTUP',
  'PERL5LIB',
  'RUBYOPT',
  'BASH_ENV',
  'ENV',
  'ZDOTDIR',
  'IFS',
]);
/**
 * Whole families of variables are matched by their beginning. `LD_PRELOAD`, for example, is
 * refused because of `LD_`.
 */
const DENIED_BEGINNINGS = ['DYLD_', 'LD_', 'NPM_CONFIG_'];

/**
 * Names are compared in upper case because Windows ignores case in variable names, so `path` is
 * refused like `PATH`.
 */
function isDeniedPreviewEnvKey(name: string): boolean {
  const upper = name.toUpperCase();
  return DENIED_VARIABLES.has(upper) || DENIED_BEGINNINGS.some((start) => upper.startsWith(start));
}

export const createConfigError = (message: string, code = 'invalid_preview_config') => ({
  error: { code, message },
});

const UNRESOLVED = createConfigError(
  'Preview cwd could not be resolved. It may not exist or is not accessible.',
);

/** Returns the real path of a folder in which the project's server may run, or an error. */
export function validatePreviewFolder(
  projectRoot: string | null,
  folder: string,
): Validated<string> {
  if (!projectRoot) {
    return createConfigError('Preview configuration requires a project workspace path.');
  }
  const cwd = folder.trim();
  if (!isAbsolute(cwd)) {
    return createConfigError('Preview cwd must be an absolute path inside the project workspace.');
  }
  // Node's file functions reject paths with a null character, so such a path gets the ordinary
  // error before any lookup.
  if (cwd.includes('\0')) return UNRESOLVED;
  // Both paths are resolved the same way before they are compared. Otherwise a link inside the
  // project could lead to a folder outside it.
  const folderIdentity = canonicalPathIdentity(cwd);
  const rootIdentity = canonicalPathIdentity(projectRoot);
  if (!isPathInsideRoot(rootIdentity.identityPath, folderIdentity.identityPath)) {
    return createConfigError('Preview cwd must be inside the project workspace.');
  }
  // The project root is accepted even if it doesn't exist. Any folder below it must exist and be a
  // folder.
  const isRoot = folderIdentity.identityPath === rootIdentity.identityPath;
  const exists = folderIdentity.realPath !== null && isFolder(folderIdentity.realPath);
  // A missing root has no real path, so its absolute path is returned instead.
  return isRoot || exists
    ? { value: folderIdentity.realPath ?? folderIdentity.absolutePath }
    : UNRESOLVED;
}

/**
 * Validates a readiness check, which may only connect to this computer. Returns it with a complete URL, or an error.
 */
function validateReadiness(
  check: PreviewReadinessCheck,
  expectedUrl: string,
): Validated<PreviewReadinessCheck> {
  if (check.type !== 'port') {
    // `??` replaces only an omitted URL. An empty one is still validated and gives an error
    // instead of silently using the expected URL.
    const { url, error } = normalizeAndValidateLoopbackUrl(check.url ?? expectedUrl);
    return error ? { error } : { value: { ...check, url } };
  }
  if (!Number.isInteger(check.port) || check.port <= 0) {
    return createConfigError('Preview readiness_port must be a positive integer for port checks.');
  }
  // The loopback check gets the IPv6 address in brackets, as it appears in a URL. The returned
  // check keeps the host as it was given.
  const host = check.host === '::1' ? '[::1]' : check.host;
  // A port check without a host passes, so the code that runs the check has to handle a missing
  // host.
  if (host && !isLoopbackPreviewHost(host.toLowerCase())) {
    return createConfigError(
      'Preview readiness_host must be a loopback host (localhost, *.localhost, 127.0.0.0/8, or ::1).',
      'non_loopback_host',
    );
  }
  return { value: check };
}

/** Validates a configuration. Returns it with real paths and complete URLs, or the first error. */
export function validatePreviewConfig(
  projectRoot: string | null,
  config: PreviewConfig,
): Validated<PreviewConfig> {
  const folder = validatePreviewFolder(projectRoot, config.cwd);
  if (folder.error) return folder;
  const command = config.command.trim();
  // A shell command can stand in for `command`, which may then be empty.
  if (!config.expectedUrl.trim() || !(command || config.shell?.command.trim())) {
    return createConfigError('Preview configuration requires cwd, command, and expected_url.');
  }
  // A shell looks up programs itself, so the absolute path is required only without an enabled
  // shell. This also refuses an empty `command` next to a disabled shell, because an empty path
  // isn't absolute.
  if (!config.shell?.enabled && !isAbsolute(command)) {
    return createConfigError(
      'Preview command must be an absolute executable path (no PATH lookup).',
    );
  }
  // The names keep their original spelling, so the message shows them as the user wrote them.
  const denied = Object.keys(config.env ?? {}).filter(isDeniedPreviewEnvKey);
  if (denied.length > 0) {
    return createConfigError(
      `Preview env cannot set loader/runtime injection variable(s): ${denied.join(', ')}.`,
    );
  }
  const address = normalizeAndValidateLoopbackUrl(config.expectedUrl);
  if (address.error) return address;
  const readiness = validateReadiness(config.readinessCheck, address.url);
  if (readiness.error) return readiness;
  // Other properties, including `shell` and its approval, pass through unchanged. Validation
  // doesn't decide whether a shell command is approved.
  return {
    value: {
      ...config,
      cwd: folder.value,
      command,
      expectedUrl: address.url,
      readinessCheck: readiness.value,
    },
  };
}

/**
 * The fingerprint of an approval is computed from this form, so a change here can invalidate
 * stored approvals. Spaces and line breaks inside the command remain significant.
 */
export const normalizeShellCommand = (command: string): string =>
  command.trim().replaceAll('\r\n', '\n');

/** Returns a copy of the readiness check with only the known properties. */
function normalizeReadiness(check: PreviewReadinessCheck): PreviewReadinessCheck {
  // Optional properties are left out instead of being set to `undefined`, here and below.
  const timeout = check.timeoutMs === undefined ? {} : { timeoutMs: check.timeoutMs };
  if (check.type !== 'http') {
    const { port, host } = check;
    return { type: 'port', port, ...(host !== undefined && { host: host.trim() }), ...timeout };
  }
  // The list of statuses is copied, so the result doesn't share an array with the input.
  const { url, expectStatus } = check;
  return {
    type: 'http',
    ...(url !== undefined && { url: url.trim() }),
    ...(expectStatus && { expectStatus: [...expectStatus] }),
    ...timeout,
  };
}

/**
 * Normalizes a configuration that was sent to the main process. Removes the approval of its shell command, because
 * only the main process may create one.
 */
export function normalizePreviewConfigForSave(config: PreviewConfig): PreviewConfig {
  // `shell` is taken out of the copied properties, so its approval can't return through the spread
  // below.
  const { shell, ...plain } = config;
  // A disabled shell and a blank command both give an empty string, and the result then has no
  // `shell` at all.
  const shellCommand = shell?.enabled ? normalizeShellCommand(shell.command) : '';
  return {
    ...plain,
    cwd: config.cwd.trim(),
    command: config.command.trim(),
    expectedUrl: config.expectedUrl.trim(),
    readinessCheck: normalizeReadiness(config.readinessCheck),
    ...(shellCommand && { shell: { enabled: true, command: shellCommand } }),
  };
}
