export type PermissionRisk = 'low' | 'medium' | 'high' | 'critical';

export interface PermissionChoice {
  choiceId: string;
  /** The button's text. */
  label: string;
  behavior: 'allow' | 'deny';
  /** How far the answer holds. */
  grantScope: 'once' | 'thread' | 'project';
  pattern: string;
  risk: PermissionRisk;
  isDefault: boolean;
}

/** An agent wants to do something that the user has to allow. */
export interface PermissionPrompt {
  /** By which the answer finds its way back. */
  correlationId: string;
  requestId: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** What is to be done, in the application's own words. */
  description: string;
  /** To what, in words that anybody may have chosen, such as the name of a file or a branch. */
  target?: string;
  choices: PermissionChoice[];
  command: string;
  projectPath: string;
  risk: PermissionRisk;
  reason: string;
  conversationId?: string;
  /** Whoever wants it, when that is not the user of this computer. */
  askedBy?: string;
  /** What the agent works on that wants it, when that is not the agent of the chat. */
  delegatedTitle?: string;
  /** The changes of files that it is about, as a diff. */
  patch?: string;
}

export interface PermissionDecision {
  requestId: string;
  allowed: boolean;
  reason: string;
  /** Empty for a plain refusal. */
  choiceId: string;
}

/** The open questions; of two snapshots the one with the higher revision is the newer. */
export interface PermissionSnapshot {
  revision: number;
  prompts: PermissionPrompt[];
}
