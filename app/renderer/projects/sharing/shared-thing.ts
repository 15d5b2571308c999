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
  linkHint: string;
  emptyHint: string;
  read(): Promise<Sharing>;
  /** Answers in words whom it could not reach; rejects when it reached nobody. */
  invite(emails: readonly string[]): Promise<string | null>;
}
