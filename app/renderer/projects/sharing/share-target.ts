/**
 * Warns users before they share: the prompts of invited people run on the user's computer and use the user's AI
 * accounts.
 */
export const AGENTS_RUN_ON_YOUR_COMPUTER =
  'The prompts of people you invite run on your computer and use your AI accounts.';

/** A person who has access to a project or chat, or has been invited. */
export interface InviteRosterEntry {
  key: string;
  email: string;
  isPending: boolean;
  status: string;
  isFailed?: boolean;
  /** Sends the invitation again. */
  resend?(): Promise<void>;
  /** The time from which the invitation can be sent again. */
  resendAvailableAt?: number | null;
  remove?(): Promise<void>;
}

export interface Sharing {
  roster: InviteRosterEntry[];
  link: string | null;
}

/** The texts and functions with which the share dialog shares a project or a chat. */
export interface ShareTarget {
  heading: string;
  hint: string;
  /** Explains who can use the link. Null if the link wouldn't work for other people. */
  linkHint: string | null;
  emptyHint: string;
  read(): Promise<Sharing>;
  /**
   * Invites people. Returns a message if some of them couldn't be reached, and null if all were. Rejects if nobody
   * could be reached.
   */
  invite(emails: readonly string[]): Promise<string | null>;
}
