import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../../services/snapshot-store';
import { inviteErrorText } from './invite-error-text';
import { isValidInviteEmail } from './recipients';
import type { InviteRosterEntry, ShareTarget, Sharing } from './share-target';

interface SharingState {
  /** Null until it is loaded. */
  sharing: Sharing | null;
  /** Whether a change is being saved, such as a new invitation. Only one change can be saved at a time. */
  isBusy: boolean;
  error: string | null;
}

/** Manages an open share dialog: loads who has access, and changes it. */
export class SharingSession {
  readonly state = createSnapshotStore<SharingState>({ sharing: null, isBusy: false, error: null });

  constructor(
    private readonly target: ShareTarget,
    private readonly onMutated: () => void,
  ) {}

  load = async (): Promise<void> => {
    this.change({ error: null });
    try {
      this.change({ sharing: await this.target.read() });
    } catch (error) {
      this.change({ error: getFailureMessage(error, 'Failed to load sharing details') });
    }
  };

  /** Reloads the list of people with access. If that fails, keeps the current list. */
  refresh = (): void =>
    void this.target.read().then(
      (sharing) => this.change({ sharing }),
      (error) => console.error('Failed to reload the list of people with access:', error),
    );

  /** Invites people by email. Returns false if no invitation could be sent. */
  async share(emails: readonly string[]): Promise<boolean> {
    if (emails.length === 0) return false;
    if (!emails.every(isValidInviteEmail)) {
      this.change({ error: 'Enter a valid email address for each recipient.' });
      return false;
    }
    return this.mutate('Failed to send invite', async () => {
      const error = await this.target.invite(emails);
      if (error) this.change({ error });
    });
  }

  resend = ({ resend }: InviteRosterEntry) =>
    this.mutate('Failed to send email', async () => resend?.());

  remove = ({ remove }: InviteRosterEntry) =>
    this.mutate('Failed to remove access', async () => remove?.());

  private change(changes: Partial<SharingState>): void {
    this.state.publish((state) => ({ ...state, ...changes }));
  }

  private async mutate(fallback: string, work: () => Promise<void>): Promise<boolean> {
    if (this.state.getSnapshot().isBusy) return false;
    this.change({ isBusy: true, error: null });
    try {
      await work();
      this.onMutated();
      return true;
    } catch (error) {
      console.error('Failed to change the list of people with access:', error);
      this.change({ error: inviteErrorText(error, fallback) });
      return false;
    } finally {
      this.change({ isBusy: false });
      this.refresh();
    }
  }
}
