/*
 * Builds the cloud service module that serves folders, memberships and projects. A single project
 * lookup, made from the context and the project store, is shared by the three groups of routes, so
 * they all resolve a requested project in the same way. Nothing is registered until the returned
 * module's `routes` is called with an app.
 */
import type { AccessChangeNotifier } from '../access-notifier';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { ConversationModule } from '../conversations/conversations';
import type { CloudContext, CloudServiceModule } from '../service-module';
import type { AccountStore } from '../sign-in/accounts';
import { registerMembershipRoutes } from './membership-routes';
import { registerFolderRoutes } from './project-folders';
import { registerProjectRoutes } from './project-routes';
import type { ProjectStore } from './project-store';
import { createProjectLookup } from './requested-project';

export interface ProjectServices {
  context: CloudContext;
  accounts: AccountStore;
  projects: ProjectStore;
  conversations: ConversationStore;
  access: AccessChangeNotifier;
  /**
   * `Pick` limits what the routes can use, here and for `actors`, so a route that needs another
   * function must have it added to the list first.
   */
  chats: Pick<ConversationModule, 'deleteConversations' | 'handOver'>;
  actors: Pick<ConversationActors, 'followHosts' | 'runtimeSession'>;
  onRemoved(): void;
}

export function createProjectModule(services: ProjectServices): CloudServiceModule {
  const requested = createProjectLookup(services.context, services.projects);
  return {
    name: 'projects',
    routes(app) {
      // Registers these routes first, because the others would treat a part of their paths as a project's ID.
      registerFolderRoutes(app, services, requested);
      registerMembershipRoutes(app, services, requested);
      registerProjectRoutes(app, services, requested);
    },
  };
}
