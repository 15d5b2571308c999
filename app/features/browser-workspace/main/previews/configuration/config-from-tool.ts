import { realpathSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { PreviewConfigureParams } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import type { PreviewConfig, PreviewReadinessCheck } from '../../../contract/previews';
import {
  createConfigError,
  type Validated,
  validatePreviewConfig,
} from './validate-preview-config';

/** Shells and similar programs, with which an agent could run any command without asking the user. */
const LAUNCHERS =
  /^(?:sh|bash|dash|zsh|ksh|csh|tcsh|fish|cmd|powershell|pwsh|osascript)(?:\.exe)?$/i;

function realNameOf(program: string, folder: string): string {
  try {
    return basename(realpathSync(resolve(folder, program)));
  } catch {
    return '';
  }
}

const isLauncher = (program: string, folder: string) =>
  LAUNCHERS.test(basename(program)) || LAUNCHERS.test(realNameOf(program, folder));

/** Returns whether the command starts a shell or a similar program, either directly or with `env`. */
function runsLauncher({ command, args, cwd }: PreviewConfig): boolean {
  if (isLauncher(command, cwd)) return true;
  if (!/^env(?:\.exe)?$/i.test(basename(command))) return false;
  let folder = cwd;
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    // With the option `-S`, `env` splits an argument into a command and its arguments. Such an argument could start any
    // program.
    if (/^(?:-\w*S|--split-string)/.test(argument)) return true;
    const [, directory] = /^(?:-C|--chdir=)(.+)/.exec(argument) ?? [];
    if (directory) folder = resolve(folder, directory);
    else if (/^(?:-\w*C|--chdir)$/.test(argument)) folder = resolve(folder, args[++index] ?? '');
    else if (/^(?:-\w*[ua]|--unset|--argv0)$/.test(argument)) index++;
    else if (!argument.startsWith('-') && !/^[^=]+=/.test(argument))
      return isLauncher(argument, folder);
  }
  return false;
}

/** Creates the readiness check from a tool call's parameters. By default, it requests the preview's expected URL. */
function readinessOf(params: PreviewConfigureParams): Validated<PreviewReadinessCheck> {
  const type = params.readinessType.trim() || 'http';
  const timeout = params.readinessTimeoutMs > 0 ? { timeoutMs: params.readinessTimeoutMs } : {};
  if (type === 'port') {
    const host = params.readinessHost.trim();
    return { value: { type, port: params.readinessPort, ...(host && { host }), ...timeout } };
  }
  if (type !== 'http') return createConfigError('Preview readiness_type must be "http" or "port".');
  const expectStatus = params.readinessExpectStatus.filter((status) => status > 0);
  return {
    value: {
      type,
      url: params.readinessUrl.trim() || params.expectedUrl.trim(),
      ...(expectStatus.length > 0 && { expectStatus }),
      ...timeout,
    },
  };
}

/**
 * Creates a preview configuration from the parameters of an agent's tool call. Such a configuration must not start a
 * shell.
 */
export function buildPreviewConfigFromToolParams(
  projectRoot: string | null,
  params: PreviewConfigureParams,
): Validated<PreviewConfig> {
  const { cwd, command, args, env, expectedUrl } = params;
  if ([cwd, command, expectedUrl].some((text) => text.trim() === '')) {
    return createConfigError('Preview configuration requires cwd, command, and expected_url.');
  }
  const readiness = readinessOf(params);
  if (readiness.error) return readiness;
  const result = validatePreviewConfig(projectRoot, {
    version: 1,
    cwd,
    command,
    args,
    ...(Object.keys(env).length > 0 && { env }),
    expectedUrl,
    readinessCheck: readiness.value,
  });
  return result.value && runsLauncher(result.value)
    ? createConfigError(
        'Set command to a program such as npm. Shells and osascript are not allowed.',
      )
    : result;
}
