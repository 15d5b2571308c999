import { createHash, randomUUID } from 'node:crypto';
import type { ShellDialogs, ShellWindow } from '../../../../../shell';
import type {
  PreviewConfig,
  PreviewShellApproval,
  ShellApprovalGrant,
} from '../../../contract/previews';
import { normalizeShellCommand } from './validate-preview-config';

const SHELL_APPROVAL_TTL_MS = 600_000;

type ShellType = PreviewShellApproval['shellType'];

interface Grant extends Pick<PreviewShellApproval, 'fingerprint' | 'shellType' | 'approvedAt'> {
  workspaceId: string;
  expiresAt: number;
}

const shellTypeOf = (platform = process.platform): ShellType =>
  platform === 'win32' ? 'cmd' : 'sh';

/** Returns a hash that identifies a command in a folder. */
function fingerprintOf(shellType: ShellType, cwd: string, command: string): string {
  const text = `shellType=${shellType}\ncwd=${cwd.trim()}\ncommand=${normalizeShellCommand(command)}`;
  return createHash('sha256').update(text).digest('hex');
}

const shellCommandOf = ({ shell }: PreviewConfig): string =>
  (shell?.enabled && shell.command) || '';

const fingerprintOfRecipe = (config: PreviewConfig) =>
  fingerprintOf(shellTypeOf(), config.cwd, shellCommandOf(config));

/**
 * Returns the approval in the configuration if it is valid for exactly this command, folder and shell, and null
 * otherwise.
 */
function validApprovalOf(config: PreviewConfig | null): PreviewShellApproval | null {
  const approval = config?.shell?.approval;
  if (!config || !approval || !shellCommandOf(config)) return null;
  const isValid =
    approval.approvedBy === 'main' &&
    approval.shellType === shellTypeOf() &&
    approval.fingerprint === fingerprintOfRecipe(config);
  return isValid ? approval : null;
}

/** Returns whether the configuration has no shell command, or one that the user has approved. */
export const isShellCommandApprovedByUser = (config: PreviewConfig): boolean =>
  !shellCommandOf(config) || validApprovalOf(config) !== null;

export function assertShellConfigApprovedForRun(config: PreviewConfig): void {
  if (!isShellCommandApprovedByUser(config)) {
    throw new Error('Preview shell command needs approval before it can run.');
  }
}

/** Ensures that a shell command runs only after the user has approved it in a system dialog. */
export class BrowserWorkspaceShellApprovalPolicy {
  private readonly grants = new Map<string, Grant>();

  constructor(
    private readonly dialogs: Pick<ShellDialogs, 'showMessage'>,
    private readonly mainWindow: () => ShellWindow | undefined,
  ) {}

  /**
   * Asks the user to approve the command. `cwd` must be a real path. The returned token allows one configuration with
   * this command to be saved.
   */
  async requestApproval(
    workspaceId: string,
    cwd: string,
    commandText: string,
  ): Promise<ShellApprovalGrant> {
    const command = normalizeShellCommand(commandText);
    if (!cwd.trim() || !command) {
      throw new Error('Shell approval requires a working directory and command.');
    }
    const shellType = shellTypeOf();
    const button = await this.dialogs.showMessage(
      {
        kind: 'warning',
        title: 'Approve preview shell command',
        message: 'Allow this preview shell command to run?',
        detail: [
          `Workspace: ${workspaceId}`,
          `Working directory: ${cwd.trim()}`,
          `Shell: ${shellType}`,
          '',
          command,
        ].join('\n'),
        buttons: ['Approve shell command', 'Cancel'],
        defaultButton: 1,
        cancelButton: 1,
      },
      this.mainWindow(),
    );
    if (button !== 0) throw new Error('Preview shell command approval was canceled.');
    this.forgetExpired();
    const approvalToken = `shell_approval_${randomUUID()}`;
    const approvedAt = new Date();
    const expiresAt = approvedAt.getTime() + SHELL_APPROVAL_TTL_MS;
    this.grants.set(approvalToken, {
      workspaceId,
      fingerprint: fingerprintOf(shellType, cwd, command),
      shellType,
      approvedAt: approvedAt.toISOString(),
      expiresAt,
    });
    return { approvalToken, expiresAt: new Date(expiresAt).toISOString() };
  }

  /**
   * Adds the user's approval to a configuration that runs a shell command. Throws an error if the user hasn't approved
   * the command.
   */
  applyShellApprovalToConfig(
    workspaceId: string,
    stored: PreviewConfig | null,
    config: PreviewConfig,
    token?: string,
  ): PreviewConfig {
    const command = shellCommandOf(config);
    if (!command) return config;
    const fingerprint = fingerprintOfRecipe(config);
    const storedApproval = validApprovalOf(stored);
    const approval =
      storedApproval?.fingerprint === fingerprint
        ? storedApproval
        : this.consume(workspaceId, token, fingerprint);
    return { ...config, shell: { enabled: true, command, approval } };
  }

  clear = (): void => this.grants.clear();

  /**
   * Returns the approval that belongs to a token. Each token can be used only once. If the token was issued for a
   * different command, throws an error and leaves the token valid.
   */
  private consume(
    workspaceId: string,
    token: string | undefined,
    fingerprint: string,
  ): PreviewShellApproval {
    this.forgetExpired();
    if (!token) throw new Error('Preview shell command approval is required before saving.');
    const grant = this.grants.get(token);
    if (!grant) throw new Error('Preview shell command approval is invalid or has expired.');
    if (grant.workspaceId !== workspaceId) {
      throw new Error('Preview shell command approval is invalid for this workspace.');
    }
    if (grant.fingerprint !== fingerprint) {
      throw new Error('Preview shell command approval does not match the current command.');
    }
    this.grants.delete(token);
    const { approvedAt, shellType } = grant;
    return { version: 1, approvedAt, fingerprint, shellType, approvedBy: 'main' };
  }

  private forgetExpired(): void {
    for (const [token, { expiresAt }] of this.grants) {
      if (expiresAt <= Date.now()) this.grants.delete(token);
    }
  }
}
