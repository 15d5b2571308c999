/*
 * Turns the parameters of preview_configure into a configuration, or into a refusal with a
 * message. Blank fields are refused first, then the readiness check is built, then
 * validatePreviewConfig judges the whole, and last the program is compared with a list of shells
 * and launchers. The first refusal ends the process.
 */
import { realpathSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { PreviewConfigureParams } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import type { PreviewConfig, PreviewReadinessCheck } from '../../../contract/previews';
import { refusedRecipe, type Validated, validatePreviewConfig } from './preview-recipe';

/** With one of them an agent could run any line without asking for it. */
const LAUNCHERS =
  /^(?:sh|bash|dash|zsh|ksh|csh|tcsh|fish|cmd|powershell|pwsh|osascript)(?:\.exe)?$/i;

/**
 * Follows symlinks, so a link named dev that leads to a file named bash gives 'bash'.
 */
function realNameOf(program: string, folder: string): string {
  try {
    return basename(realpathSync(resolve(folder, program)));
  } catch {
    // Matches no launcher, so for a program not found from this folder just the written name
    // counts.
    return '';
  }
}

const isLauncher = (program: string, folder: string) =>
  LAUNCHERS.test(basename(program)) || LAUNCHERS.test(realNameOf(program, folder));

/**
 * Also looks behind env, which runs another program. With the arguments -C web FOO=1 bash, -C
 * moves the folder to web and skips that word, FOO=1 is passed over as a variable, and bash is
 * found.
 */
function runsLauncher({ command, args, cwd }: PreviewConfig): boolean {
  if (isLauncher(command, cwd)) return true;
  if (!/^env(?:\.exe)?$/i.test(basename(command))) return false;
  let folder = cwd;
  for (let place = 0; place < args.length; place++) {
    const word = args[place] ?? '';
    // What is run is made out of a text.
    if (/^(?:-\w*S|--split-string)/.test(word)) return true;
    const [, chosen] = /^(?:-C|--chdir=)(.+)/.exec(word) ?? [];
    if (chosen) folder = resolve(folder, chosen);
    else if (/^(?:-\w*C|--chdir)$/.test(word)) folder = resolve(folder, args[++place] ?? '');
    else if (/^(?:-\w*[ua]|--unset|--argv0)$/.test(word)) place++;
    else if (!word.startsWith('-') && !/^[^=]+=/.test(word)) return isLauncher(word, folder);
  }
  return false;
}

function readinessOf(params: PreviewConfigureParams): Validated<PreviewReadinessCheck> {
  const type = params.readinessType.trim() || 'http';
  // 0 stands for a timeout that was not given, so the field is left out.
  const timeout = params.readinessTimeoutMs > 0 ? { timeoutMs: params.readinessTimeoutMs } : {};
  if (type === 'port') {
    const host = params.readinessHost.trim();
    return { value: { type, port: params.readinessPort, ...(host && { host }), ...timeout } };
  }
  if (type !== 'http') return refusedRecipe('Preview readiness_type must be "http" or "port".');
  // A list such as [0] ends up empty and is then omitted altogether.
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

/** The recipe that an agent describes, which never runs in a shell. */
export function buildPreviewConfigFromToolParams(
  projectRoot: string | null,
  params: PreviewConfigureParams,
): Validated<PreviewConfig> {
  const { cwd, command, args, env, expectedUrl } = params;
  if ([cwd, command, expectedUrl].some((text) => text.trim() === '')) {
    return refusedRecipe('Preview configuration requires cwd, command, and expected_url.');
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
  // Runs on the validated configuration, whose cwd is the base for relative program paths.
  return result.value && runsLauncher(result.value)
    ? refusedRecipe('Preview command must not be a shell or automation launcher.')
    : result;
}
