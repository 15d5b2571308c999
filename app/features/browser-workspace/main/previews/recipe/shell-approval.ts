/*
 * Makes sure that a preview's shell command is tied to the user's consent. Consent in a dialog
 * creates a short-lived grant, and its token is exchanged for an approval when the recipe is
 * saved. The approval is stored in the recipe with a fingerprint of shell, folder and command,
 * which is computed again before a run. A change to one of the three therefore calls for new
 * consent, while other fields may change freely.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { ShellDialogs, ShellWindow } from '../../../../../shell';
import type {
  PreviewConfig,
  PreviewShellApproval,
  ShellApprovalGrant,
} from '../../../contract/previews';
import { normalizeShellCommand } from './preview-recipe';

/**
 * Ten minutes, counted from the answer in the dialog and not from its opening.
 */
const SHELL_APPROVAL_TTL_MS = 600_000;

type ShellType = PreviewShellApproval['shellType'];

/**
 * A consent not yet spent. It is held in memory alone, so its token is lost when the application
 * ends.
 */
interface Grant extends Pick<PreviewShellApproval, 'fingerprint' | 'shellType' | 'approvedAt'> {
  workspaceId: string;
  expiresAt: number;
}

const shellTypeOf = (platform = process.platform): ShellType =>
  platform === 'win32' ? 'cmd' : 'sh';

/** Stands for one command in one folder. */
function fingerprintOf(shellType: ShellType, cwd: string, command: string): string {
  // Folder and command are normalized here as well, so differences that normalizing removes need
  // no new consent. A change to this text would make every stored approval invalid.
  const text = `shellType=${shellType}\ncwd=${cwd.trim()}\ncommand=${normalizeShellCommand(command)}`;
  return createHash('sha256').update(text).digest('hex');
}

/**
 * Gives '' when the shell is switched off, even if a command is still written there. Callers take
 * '' as nothing to approve.
 */
const shellCommandOf = ({ shell }: PreviewConfig): string =>
  (shell?.enabled && shell.command) || '';

const fingerprintOfRecipe = (recipe: PreviewConfig) =>
  fingerprintOf(shellTypeOf(), recipe.cwd, shellCommandOf(recipe));

/** The recipe's own approval, as long as it speaks of this very command, folder and shell. */
function validApprovalOf(recipe: PreviewConfig | null): PreviewShellApproval | null {
  const approval = recipe?.shell?.approval;
  if (!recipe || !approval || !shellCommandOf(recipe)) return null;
  // The fingerprint is computed from the recipe as it is now, so an approval copied to another
  // command or folder fails here.
  const isValid =
    approval.approvedBy === 'main' &&
    approval.shellType === shellTypeOf() &&
    approval.fingerprint === fingerprintOfRecipe(recipe);
  return isValid ? approval : null;
}

/** True also where there is nothing to approve. */
export const isShellConfigApproved = (recipe: PreviewConfig): boolean =>
  !shellCommandOf(recipe) || validApprovalOf(recipe) !== null;

export function assertShellConfigApprovedForRun(recipe: PreviewConfig): void {
  if (!isShellConfigApproved(recipe)) {
    throw new Error('Preview shell command needs approval before it can run.');
  }
}

/** A shell command runs only after the user has agreed to it in a dialog of the system. */
export class BrowserWorkspaceShellApprovalPolicy {
  private readonly grants = new Map<string, Grant>();

  constructor(
    private readonly dialogs: Pick<ShellDialogs, 'showMessage'>,
    private readonly mainWindow: () => ShellWindow | undefined,
  ) {}

  /** Takes the folder's real path. The token lets one recipe be saved. */
  async requestApproval(
    workspaceId: string,
    cwd: string,
    written: string,
  ): Promise<ShellApprovalGrant> {
    // The normalized command is both shown and fingerprinted, so the user agrees to the text that
    // is compared later.
    const command = normalizeShellCommand(written);
    if (!cwd.trim() || !command) {
      throw new Error('Shell approval requires a working directory and command.');
    }
    // Read once, so that the dialog, the fingerprint and the grant name the same shell.
    const shellType = shellTypeOf();
    // Cancel is the default button as well as the one for closing, so consent takes a deliberate
    // choice.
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

  /** The recipe as it may be stored: with the approval that it has already, or with the token's. */
  applyShellApprovalToConfig(
    workspaceId: string,
    stored: PreviewConfig | null,
    recipe: PreviewConfig,
    token?: string,
  ): PreviewConfig {
    const command = shellCommandOf(recipe);
    // Without an active shell command the recipe passes unchanged, and a token that came with it
    // is not spent.
    if (!command) return recipe;
    const fingerprint = fingerprintOfRecipe(recipe);
    const held = validApprovalOf(stored);
    // An approval already stored for the same fingerprint is kept with its original time and needs
    // no token.
    const approval =
      held?.fingerprint === fingerprint ? held : this.consume(workspaceId, token, fingerprint);
    // Builds the shell part anew, so an approval that came with the incoming recipe is dropped in
    // favour of the one found here.
    return { ...recipe, shell: { enabled: true, command, approval } };
  }

  /**
   * Drops the unspent tokens. Approvals already saved in recipes stay valid.
   */
  clear = (): void => this.grants.clear();

  /** Whatever is refused leaves the grant to whom it belongs. */
  private consume(
    workspaceId: string,
    token: string | undefined,
    fingerprint: string,
  ): PreviewShellApproval {
    // Comes before the lookup, so an expired token is refused like an unknown one.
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
    // Reached after all the checks, so a refused attempt costs nothing and a successful one uses
    // the token up.
    this.grants.delete(token);
    const { approvedAt, shellType } = grant;
    return { version: 1, approvedAt, fingerprint, shellType, approvedBy: 'main' };
  }

  private forgetExpired(): void {
    for (const [token, { expiresAt }] of this.grants) {
      // An entry expires at the very millisecond of expiresAt. Deleting from a Map while looping
      // over it is allowed.
      if (expiresAt <= Date.now()) this.grants.delete(token);
    }
  }
}
