/*
 * Gives the window one table of features, in which the desktop application fills in what it
 * supports and marks the rest with null. Entries that depend on the main process are functions
 * that look up the bridge when called, so the table can be built before the bridge exists. They
 * hand out parts of the bridge or forward a call to it, and give undefined while it is missing.
 */
import type { ComponentType, ReactNode } from 'react';
import type { ServiceRecord } from '../../../shared/ipc-result';

/**
 * Always null at run time. The type parameter records what another variant could supply, so
 * callers have to handle both cases.
 */
const notOffered = <Offer>(): Offer | null => null;

/**
 * Must stay a function: a constant would keep the undefined that it read if this module loaded
 * before the bridge was created.
 */
const bridge = () => window.DesktopBridge;

/**
 * The features of the desktop application, grouped by the part of the window that uses them. Other variants of the
 * application may have other features.
 */
const desktopCapabilities = {
  capabilities: {
    localMachine: true,
    ownerStartsChats: false,
  },
  settings: {
    // Undefined means that there is no bridge, or none with this member, whereas null marks a
    // feature that is not offered.
    githubIntegration: () => bridge()?.githubIntegration,
    initialPage: () => notOffered<string>(),
  },
  runtime: {
    adjustAccess: <Access>(access: Access, _context: ServiceRecord): Access => access,
    promptsQueueInCloud: (_conversation: {
      origin: unknown;
      isCollaborator: boolean;
      hostLocation: unknown;
    }) => false,
    availabilityOverride: notOffered<ServiceRecord>(),
    submitsRemotely: false,
  },
  chats: {
    createCloudChat: notOffered<(request: ServiceRecord) => Promise<ServiceRecord>>(),
  },
  chatPage: {
    refreshGitViews: notOffered<() => void>(),
    useChatPreview: (_chat: ServiceRecord) => notOffered<{ previewAvailable: boolean }>(),
    openPublishedSite: notOffered<(url: string) => void>(),
  },
  composer: {
    startFailureLabel: notOffered<string>(),
    runtimeStatusRow: notOffered<ReactNode>(),
    OpenPreviewButton: notOffered<ComponentType>(),
    locationLabel: notOffered<string>(),
  },
  layout: {
    narrowWindowPx: notOffered<number>(),
  },
  sidebar: {
    // Returns the same array, not a copy, so sorting the result in place would also reorder the
    // caller's list.
    chatsThisUserManages: <Conversation>(conversations: Conversation[]) => conversations,
    unshareableReason: notOffered<(project: { id: string }) => string | null>(),
  },
  rightRail: {
    PreviewBody: notOffered<ComponentType<ServiceRecord>>(),
    previewTabTitle: notOffered<string>(),
  },
  projects: {
    NewProjectDialog: notOffered<ComponentType>(),
    openImportProject: notOffered<() => void>(),
    projectLink: notOffered<string>(),
  },
  publish: {
    githubPublishing: () => bridge()?.githubIntegration,
    prepareGithubPublish: (projectId: string, repositoryFullName: string) =>
      bridge()?.prepareGithubDeployment?.({ projectId, repositoryFullName }),
    // Without a bridge or this method, nothing is opened and nothing is thrown. The caller can
    // tell only by the undefined result.
    openProductionUrl: (url: string) => bridge()?.openExternal?.(url),
    usePublishAvailability: (_conversation: {
      projectId: string | null;
      conversationId: string | null;
      cloudPublishConversationId: string | null;
    }) => notOffered<ServiceRecord>(),
  },
  billing: {
    openHostedPage: notOffered<(url: string) => void>(),
  },
  realtime: {
    conversationEvent: notOffered<string>(),
  },
  permissions: {
    snapshotSource: () => bridge(),
  },
  collaboration: {
    useProjectRosterLoader: (_user: unknown) => notOffered<() => Promise<ServiceRecord>>(),
  },
  gitViews: {
    useRefreshRevision: (_key: string) => 0,
  },
  credentials: {
    codexOAuth: () => bridge()?.credentials?.codexOAuth,
    openRouterOAuth: () => bridge()?.credentials?.openRouterOAuth,
    SignInCode: notOffered<ComponentType<ServiceRecord>>(),
  },
  auth: {
    signOut: notOffered<() => Promise<void>>(),
    inviteLoginCopy: notOffered<string>(),
    devSignIn: notOffered<ReactNode>(),
    inPageSignIn: notOffered<{ busyLabel: string }>(),
  },
  onboarding: {
    createIdeaProject: notOffered<(idea: string) => Promise<ServiceRecord>>(),
  },
  files: {
    openFromHost: notOffered<(path: string) => Promise<void>>(),
  },
};

/**
 * Each call returns the same shared object, so a change to it would be visible to all callers.
 */
export const platformCapabilities = () => desktopCapabilities;
