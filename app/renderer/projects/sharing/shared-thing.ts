/** Who shares should know whose means the others use. */
export const WHOSE_AGENTS = 'What they ask agents runs on your computer, with your AI accounts.';

/** Somebody who sees a project or a chat, or has been invited to. */
export interface InviteRosterEntry {
  key: string;
  email: string;
  isPending: boolean;
  status: string;
  isFailed?: boolean;
  /** Sends the invitation again. */
  resend?(): Promise<void>;
  /** Not before this moment. */
  resendAvailableAt?: number | null;
  remove?(): Promise<void>;
}

export interface Sharing {
  roster: InviteRosterEntry[];
  link: string | null;
}

/** What the share dialog shows and does, for a project as for a chat. */
export interface SharedThing {
  heading: string;
  hint: string;
  /** Null where a link would lead nobody there. */
  linkHint: string | null;
  emptyHint: string;
  read(): Promise<Sharing>;
  /** Answers in words whom it could not reach; rejects when it reached nobody. */
  invite(emails: readonly string[]): Promise<string | null>;
}
