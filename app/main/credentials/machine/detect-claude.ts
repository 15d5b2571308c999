import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isExecutableFile } from 'vostrel-sidecar-runtime/services/executables';
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { Environment } from '../../../../base/common/setting-names';
import { runProgram } from '../../../../base/node/run-program';
import type { MachineSignIn } from '../../../shared/channels/credentials';

const CLAUDE_AUTH_STATUS_TIMEOUT_MS = 5000;

export interface ClaudeAuthStatus {
  loggedIn: boolean;
  authMethod: string | null;
}

export type ClaudeProbe = (path: string, env: Environment) => Promise<ClaudeAuthStatus | null>;

const TOKEN_NAMES = ['CLAUDE_CODE_OAUTH_TOKEN', 'CLAUDE_CODE_SESSION_TOKEN'] as const;

/**
 * Returns the environment variables that contain tokens for Claude Code. Values in `env`, the agents' environment, take
 * precedence over those of this process.
 */
export const getClaudeTokenVariables = (env: Environment): Environment =>
  Object.fromEntries(TOKEN_NAMES.map((name) => [name, env[name] || process.env[name]]));

export const getClaudeCredentialPaths = (homeFolder: string): string[] => [
  join(homeFolder, '.claude', '.credentials.json'),
  join(homeFolder, '.claude.json'),
  join(homeFolder, '.config', 'claude', '.credentials.json'),
];

export const isExistingFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (status) => status.isFile(),
    () => false,
  );

export function claudeAuthStatusFromOutput(output: string): ClaudeAuthStatus | null {
  try {
    const status: unknown = JSON.parse(output);
    if (!isRecord(status) || typeof status.loggedIn !== 'boolean') return null;
    const { loggedIn, authMethod } = status;
    return { loggedIn, authMethod: hasText(authMethod) ? authMethod : null };
  } catch {
    return null;
  }
}

/** Asks Claude Code whether it is signed in. Uses its output even if the program fails or is stopped. */
export const probeClaudeAuth: ClaudeProbe = async (path, env) => {
  const { stdout } = await runProgram(path, ['auth', 'status', '--json'], {
    env: { ...process.env, ...env },
    timeoutMs: CLAUDE_AUTH_STATUS_TIMEOUT_MS,
  });
  return claudeAuthStatusFromOutput(stdout.toString());
};

/**
 * Describes the sign-in of Claude Code in one sentence. Returns null if neither the program nor any credentials were
 * found.
 */
function describeStatus(
  status: ClaudeAuthStatus | null,
  detected: boolean,
  hasCli: boolean,
): string | null {
  if (status?.loggedIn) {
    const method = status.authMethod ? ` (${status.authMethod})` : '';
    return `Claude Code reports an authenticated session${method}.`;
  }
  if (detected) {
    return hasCli
      ? 'Claude Code credentials were detected, but the CLI could not validate the session.'
      : 'Claude Code credentials were detected, but no executable CLI was available to validate them.';
  }
  return hasCli ? 'Claude Code is installed but not signed in.' : null;
}

/**
 * Detects whether Claude Code is signed in on this computer. Only the program itself can confirm that a sign-in
 * is valid.
 */
export async function detectClaude(
  env: Environment,
  homeFolder: string,
  probe: ClaudeProbe = probeClaudeAuth,
): Promise<MachineSignIn> {
  const hasToken = Object.values(getClaudeTokenVariables(env)).some(hasText);
  const files = await Promise.all(getClaudeCredentialPaths(homeFolder).map(isExistingFile));
  const hasFile = files.includes(true);
  const cli = env.VOSTREL_CLAUDE_CLI_PATH?.trim() ?? '';
  const status = cli && isExecutableFile(cli) ? await probe(cli, env) : null;
  const valid = status?.loggedIn === true;
  const detected = valid || hasToken || hasFile;
  let source: string | null = null;
  if (hasToken) source = 'environment';
  else if (hasFile) source = 'config-file';
  else if (valid) source = 'claude-cli';
  return {
    provider: 'claude',
    detected,
    valid,
    source,
    detail: describeStatus(status, detected, cli !== ''),
    checked_at: new Date().toISOString(),
  };
}
