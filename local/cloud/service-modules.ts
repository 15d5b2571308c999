/*
 * Creates the service's modules in the order of their dependencies and returns them with the
 * `context` that they share. First come the accounts and sessions, which `context` needs
 * immediately, then the realtime server and the actors, then the stores and the modules that use
 * them. `context` and the actors also need parts that are created later, so they get functions
 * that read those constants at the time of the call. When you move a statement, check both kinds
 * of use: direct reads need the value at once, while these functions only need it before their
 * first call.
 */
import { createAccessChangeNotifier } from './access-notifier';
import { createAvatarModule } from './account/avatars';
import { createBillingModule } from './account/billing';
import { createPreferencesModule } from './account/preferences';
import { createAttachmentModule } from './attachments/attachments';
import { createConversationActorSystem } from './conversation-actor';
import { createConversationDirectory } from './conversations/conversation-directory';
import { createConversationRecordBuilder } from './conversations/conversation-records';
import { createConversationStore } from './conversations/conversation-store';
import { createConversationModule } from './conversations/conversations';
import { createInvitationPageModule } from './conversations/invite-page';
import { createChatSharingModule } from './conversations/sharing';
import { type DataFolder, getSigningKeyFilePath } from './data-folder';
import { createSubagentModule } from './delegations/delegations';
import { createDeploymentModule } from './deployments/deployments';
import { createDiagnosticsModule } from './diagnostics/diagnostics';
import { createGitHostModule } from './git-host/git-host';
import { createGitHubModule } from './github/github';
import type { GitHubAppSettings } from './github/github-app';
import { createModuleThatForwardsActionsToHost } from './host-actions';
import { createProjectSources } from './host-actions/project-source';
import { createLastSelectedModelLookup } from './models/last-selection';
import { createModelModule } from './models/models';
import { createReviewerPersonaModule } from './personas/personas';
import { createProjectStore } from './projects/project-store';
import { createProjectModule } from './projects/projects';
import { createRealtimeServer } from './realtime';
import { createSearchModule } from './search/search';
import type { CloudContext, CloudServiceModule } from './service-module';
import { createAccountStore } from './sign-in/accounts';
import { createSessionManager } from './sign-in/sessions';
import { createSignInModule } from './sign-in/sign-in';
import { createTaskModule } from './tasks/tasks';
import { createUnsupportedFeatureResponses } from './unsupported-features';

interface ServiceModuleOptions {
  data: DataFolder;
  dataFolder: string;
  address(): string;
  /**
   * The origins of the web pages that run in a browser, not in the desktop application. A user has to sign in on these
   * pages even if the desktop application is already signed in.
   */
  browserOrigins: string[];
  developmentLogin: boolean;
  /** Asks the running application to show an invitation. Returns false if no application is running. */
  openInvitation(token: string): boolean;
  /** The folder for logs that users share. If it is null, the service accepts no logs. */
  diagnosticsFolder: string | null;
  /** The user's own GitHub App. Without it, users can’t connect to GitHub. */
  githubApp: GitHubAppSettings | null;
  /** Keeps the service running even if no application is using it, until the returned function is called. */
  holdService(): () => void;
  tokensExpiredBefore(): number;
  /** Returns whether a test has asked the service to drop this message. */
  skipsFrame(channel: string, message: Record<string, unknown>): boolean;
}

/**
 * Creates all parts of the service. Some functions in `context`, such as `publish`, work only after all parts have been
 * created.
 */
export function createServiceModules(options: ServiceModuleOptions) {
  const { data, address } = options;
  const { database, keyFor } = data;
  const now = () => Date.now();

  const accounts = createAccountStore(database, now);
  // `keyFor` returns the same key after every start for the same purpose, so the session manager
  // keeps its key across restarts only as long as this purpose string stays unchanged.
  const sessions = createSessionManager({
    database,
    key: keyFor('access-tokens'),
    now,
    tokensExpiredBefore: options.tokensExpiredBefore,
  });
  // The create functions below receive this object while some of its targets don't exist yet. They
  // may store it, but a call to `publish` before `realtime` is assigned, or to a role function
  // before its store is assigned, would throw a ReferenceError.
  const context: CloudContext = {
    database,
    now,
    verifyAccessToken: sessions.verifyAccessToken,
    isSignedIn: sessions.isSignedIn,
    keyFor,
    publish(channel, message) {
      if (!options.skipsFrame(channel, message)) realtime.publish(channel, message);
      if (message.type !== 'conversation.activity_changed') return;
      // An error in the naming must not leave `publish`. Its caller would take the whole call as
      // failed, although the step that sends the message is already over.
      try {
        chats.nameAfterPrompt(String(message.conversation_id));
      } catch (error) {
        console.error('[cloud] A chat could not be named after its prompt:', error);
      }
    },
    // Asks the store at every call instead of keeping a role. The message search relies on this:
    // it checks each hit when it is found, and checks the remaining hits again at the end.
    conversationRole: (userId, id) => conversations.role(userId, id),
    projectRole: (userId, id) => projects.role(userId, id),
    address,
  };
  const realtime = createRealtimeServer(context);
  // These functions delay the access to `directory` and `chats`, which can't be created first:
  // both are built from `services`, and `services` contains `actors`. Restoring from the archive
  // goes to `chats`, the other functions go to `directory`.
  const actors = createConversationActorSystem(context, {
    host: (id) => directory.host(id),
    parent: (id) => directory.parent(id),
    audience: (id) => directory.audience(id),
    moveHost: (userId, id, checkoutId) => directory.moveHost(userId, id, checkoutId),
    restoreFromArchive: (id) => chats.restoreFromArchive(id),
    checkout: (id) => directory.checkout(id),
  });

  const projects = createProjectStore(database, now);
  const conversations = createConversationStore(database, now);
  const access = createAccessChangeNotifier(context, realtime.recheckAccess);
  // Bundles the parts that several modules need. Spreading it into their options copies the
  // references, not the objects, so these modules work with the same stores and the same actors.
  // It reads its members immediately and so has to come after all of them.
  const services = { context, accounts, projects, conversations, actors, access };
  const records = createConversationRecordBuilder(services);
  const directory = createConversationDirectory(conversations, projects, records);
  const attachments = createAttachmentModule(context, options.dataFolder);
  // Gets two functions of the attachment module, so that the chats can use attachments without
  // receiving the whole module. They are read here directly, so `attachments` has to exist by now.
  const chats = createConversationModule({
    ...services,
    records,
    forget: attachments.forgetConversation,
    filesOf: attachments.filesOf,
  });
  const preferences = createPreferencesModule(context);
  const tasks = createTaskModule(context, projects);
  const deployments = createDeploymentModule({
    context,
    accounts,
    projects,
    dataFolder: options.dataFolder,
    holdService: options.holdService,
  });
  const github = createGitHubModule(services, options.githubApp);
  // Connects the Git host to two other modules: `tasks` provides the callback for pull requests,
  // and `github` provides the credential function. Both have to be created earlier.
  const gitHost = createGitHostModule({
    ...services,
    dataFolder: options.dataFolder,
    onPullRequest: tasks.followPullRequest,
    githubCredential: github.getRepositoryCredential,
  });

  // Modules whose functions are also used elsewhere are created above and listed here, usually by
  // their `module` property; `gitHost` is itself the module. Only what is in this list is returned
  // in `modules`, so creating a new part above isn't enough to add it to the service.
  const modules: CloudServiceModule[] = [
    createSignInModule({
      accounts,
      sessions,
      now,
      address,
      keyFile: getSigningKeyFilePath(options.dataFolder),
      browserOrigins: options.browserOrigins,
      developmentLogin: options.developmentLogin,
      // The sign-in module knows neither the realtime server nor the actors, so this callback
      // connects them. A further part that keeps something open for each session would have to be
      // called here too.
      onSignedOut(sessionId) {
        realtime.disconnectSession(sessionId);
        actors.disconnectSession(sessionId);
      },
    }),
    createInvitationPageModule(options.openInvitation),
    realtime.module,
    chats.module,
    createSearchModule(context, conversations, records),
    createChatSharingModule({ ...services, records }),
    attachments.module,
    actors.module,
    createSubagentModule(context, conversations, actors),
    createModuleThatForwardsActionsToHost(context, {
      actors,
      directory,
      folder: options.dataFolder,
      sources: createProjectSources(projects, gitHost.address),
    }),
    createProjectModule({ ...services, chats, onRemoved: deployments.tidy }),
    tasks.module,
    gitHost,
    github.module,
    deployments.module,
    preferences.module,
    createAvatarModule(accounts, conversations, context),
    createModelModule({
      ...preferences,
      lastSelection: createLastSelectedModelLookup(context),
    }),
    createBillingModule(now),
    createReviewerPersonaModule(context),
    createDiagnosticsModule(context, options.diagnosticsFolder),
    createUnsupportedFeatureResponses(context),
  ];

  // `sites` is the same object whose `module` is in the list, so both work with the same
  // deployments.
  return { context, modules, sites: deployments };
}
