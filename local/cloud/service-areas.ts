/*
 * Builds the service from its parts and returns the list of areas together with the shared
 * `context`. The database and its keys go into the accounts and sessions, the session functions go
 * into `context`, and the stores and areas are built on top of these. Parts that need each other
 * are connected by small functions that look up a later constant only when they are called. The
 * order of the statements therefore matters: a value that is read directly has to exist already,
 * and a connecting function may be called only once its target exists.
 */
import { createAccessChanges } from './access-changes';
import { createAvatars } from './account/avatars';
import { createBilling } from './account/billing';
import { createPreferences } from './account/preferences';
import type { CloudArea, CloudContext } from './area';
import { createAttachments } from './attachments/attachments';
import { createConversationActors } from './conversation-actor';
import { createConversationDirectory } from './conversations/conversation-directory';
import { createConversationRecords } from './conversations/conversation-records';
import { createConversationStore } from './conversations/conversation-store';
import { createConversations } from './conversations/conversations';
import { createInvitePage } from './conversations/invite-page';
import { createSharing } from './conversations/sharing';
import { type DataFolder, keyFile } from './data-folder';
import { createDelegations } from './delegations/delegations';
import { createDeployments } from './deployments/deployments';
import { createDiagnostics } from './diagnostics/diagnostics';
import { createGitHost } from './git-host/git-host';
import { createGitHub } from './github/github';
import type { GitHubApp } from './github/github-app';
import { createHostActions } from './host-actions';
import { createProjectSources } from './host-actions/project-source';
import { createLastSelection } from './models/last-selection';
import { createModels } from './models/models';
import { createNotOffered } from './not-offered';
import { createPersonas } from './personas/personas';
import { createProjectStore } from './projects/project-store';
import { createProjects } from './projects/projects';
import { createRealtime } from './realtime';
import { createSearch } from './search/search';
import { createAccounts } from './sign-in/accounts';
import { createSessions } from './sign-in/sessions';
import { createSignIn } from './sign-in/sign-in';
import { createTasks } from './tasks/tasks';

interface AreaOptions {
  data: DataFolder;
  dataFolder: string;
  address(): string;
  /**
   * The origins of web pages that run in a browser instead of the desktop application. They have to sign in separately.
   */
  browserOrigins: string[];
  developmentLogin: boolean;
  /** Asks the running application to show an invitation. Returns false if no application is running. */
  openInvitation(token: string): boolean;
  /** The folder for logs that users share. If it is null, the service accepts no logs. */
  diagnosticsFolder: string | null;
  /** The user's own GitHub App. Without it, nobody can connect GitHub. */
  githubApp: GitHubApp | null;
  /** Keeps the service running even if no application is using it. Returns a function that ends this. */
  holdService(): () => void;
  tokensExpiredBefore(): number;
  /** Returns whether a test wants this message to be lost. */
  skipsFrame(channel: string, message: Record<string, unknown>): boolean;
}

/** Creates all parts of the service. Some functions in `context` use parts that are created only after it. */
export function createServiceAreas(options: AreaOptions) {
  const { data, address } = options;
  const { database, keyFor } = data;
  // Looks up `Date.now` at each call, so a clock that is replaced later, as fake timers do, also
  // takes effect in the parts that got this function.
  const now = () => Date.now();

  const accounts = createAccounts(database, now);
  const sessions = createSessions({
    database,
    key: keyFor('access-tokens'),
    now,
    tokensExpiredBefore: options.tokensExpiredBefore,
  });
  const context: CloudContext = {
    database,
    now,
    verifyAccessToken: sessions.verifyAccessToken,
    isSignedIn: sessions.isSignedIn,
    keyFor,
    // A message that `skipsFrame` holds back still reaches the naming step below, because only the
    // sending depends on that check.
    publish(channel, message) {
      if (!options.skipsFrame(channel, message)) realtime.publish(channel, message);
      if (message.type !== 'conversation.activity_changed') return;
      try {
        // The fields of a message have the type `unknown`, so the id is converted to a string. A
        // message without an id would ask for a chat with the id "undefined".
        chats.nameAfterPrompt(String(message.conversation_id));
      } catch (error) {
        // Only logs the error, because the message was already published. The chat gets its title after the next
        // change.
        console.error('[cloud] A chat could not be named after its prompt:', error);
      }
    },
    // Passing `conversations.role` itself would fail here: `conversations` is declared further
    // down, and reading a constant before its declaration has run throws a ReferenceError.
    conversationRole: (userId, id) => conversations.role(userId, id),
    projectRole: (userId, id) => projects.role(userId, id),
    address,
  };
  const realtime = createRealtime(context);
  // Actors and directory depend on each other: the directory needs `records`, which are created
  // from `services`, and these contain `actors`. The functions here break this circle, since they
  // read `directory` and `chats` only when they are called.
  const actors = createConversationActors(context, {
    host: (id) => directory.host(id),
    parent: (id) => directory.parent(id),
    audience: (id) => directory.audience(id),
    moveHost: (userId, id, checkoutId) => directory.moveHost(userId, id, checkoutId),
    bringBack: (id) => chats.bringBack(id),
    checkout: (id) => directory.checkout(id),
  });

  const projects = createProjectStore(database, now);
  const conversations = createConversationStore(database, now);
  // Takes `recheckAccess` without its object, so that function must not rely on being called as a
  // method of `realtime`. It is read immediately, which is why `realtime` has to be created
  // earlier.
  const access = createAccessChanges(context, realtime.recheckAccess);
  const services = { context, accounts, projects, conversations, actors, access };
  const records = createConversationRecords(services);
  const directory = createConversationDirectory(conversations, projects, records);
  const attachments = createAttachments(context, options.dataFolder);
  const chats = createConversations({
    ...services,
    records,
    forget: attachments.forgetConversation,
    filesOf: attachments.filesOf,
  });
  const preferences = createPreferences(context);
  const tasks = createTasks(context, projects);
  const deployments = createDeployments({
    context,
    accounts,
    projects,
    dataFolder: options.dataFolder,
    holdService: options.holdService,
  });
  const github = createGitHub(services, options.githubApp);
  // Reads `followPullRequest` and `credentialFor` right away, so `tasks` and `github` have to be
  // created before this call.
  const gitHost = createGitHost({
    ...services,
    dataFolder: options.dataFolder,
    onPullRequest: tasks.followPullRequest,
    githubCredential: github.credentialFor,
  });

  const areas: CloudArea[] = [
    createSignIn({
      accounts,
      sessions,
      now,
      address,
      keyFile: keyFile(options.dataFolder),
      browserOrigins: options.browserOrigins,
      developmentLogin: options.developmentLogin,
      // Passes the ended session on to both `realtime` and `actors`, because each has its own
      // function for disconnecting it. Calling one doesn't replace the other.
      onSignedOut(sessionId) {
        realtime.disconnectSession(sessionId);
        actors.disconnectSession(sessionId);
      },
    }),
    createInvitePage(options.openInvitation),
    realtime.area,
    chats.area,
    createSearch(context, conversations, records),
    createSharing({ ...services, records }),
    attachments.area,
    actors.area,
    createDelegations(context, conversations, actors),
    createHostActions(context, {
      actors,
      directory,
      folder: options.dataFolder,
      sources: createProjectSources(projects, gitHost.address),
    }),
    createProjects({ ...services, chats, onRemoved: deployments.tidy }),
    tasks.area,
    gitHost,
    github.area,
    deployments.area,
    preferences.area,
    createAvatars(accounts, conversations, context),
    createModels({ ...preferences, lastSelection: createLastSelection(context) }),
    createBilling(now),
    createPersonas(context),
    createDiagnostics(context, options.diagnosticsFolder),
    createNotOffered(context),
  ];

  // The list contains only the `area` of `deployments`, so the caller gets the whole object
  // separately as `sites`.
  return { context, areas, sites: deployments };
}
