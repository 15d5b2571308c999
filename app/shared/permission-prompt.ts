export type PermissionRisk = 'low' | 'medium' | 'high' | 'critical';

export interface PermissionChoice {
  choiceId: string;
  /** The button's text. */
  label: string;
  behavior: 'allow' | 'deny';
  /** Whether the user's decision applies only once, to the whole chat ("thread"), or to the whole project. */
  grantScope: 'once' | 'thread' | 'project';
  pattern: string;
  risk: PermissionRisk;
  isDefault: boolean;
}

/** Asks the user to allow an action that an agent is about to perform. */
export interface PermissionPrompt {
  /** Identifies the request to which the answer belongs. */
  correlationId: string;
  requestId: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** What the agent is about to do, described by the application and not by the agent. */
  description: string;
  /** What the action applies to, such as a file or a branch. Its name may be untrusted text. */
  target?: string;
  choices: PermissionChoice[];
  command: string;
  projectPath: string;
  risk: PermissionRisk;
  reason: string;
  conversationId?: string;
  /** The name of the collaborator who needs the permission. Missing if the user of this computer needs it. */
  askedBy?: string;
  /** The title of the subagent's task, if a subagent makes the request instead of the chat's own agent. */
  delegatedTitle?: string;
  /** The file changes that need permission, as a diff. */
  patch?: string;
}

export interface PermissionDecision {
  requestId: string;
  allowed: boolean;
  reason: string;
  /** The ID of the choice that the user selected, or an empty string if they selected none. */
  choiceId: string;
}

/** The permission prompts that are waiting for an answer. A newer snapshot has a higher revision. */
export interface PermissionSnapshot {
  revision: number;
  prompts: PermissionPrompt[];
}
