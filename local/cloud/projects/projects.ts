import type { AccessNotifier } from '../access-notifier';
import type { CloudServiceModule, CloudContext } from '../service-module';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { ConversationModule } from '../conversations/conversations';
import type { AccountStore } from '../sign-in/accounts';
import { registerMembershipRoutes } from './membership-routes';
import { registerFolderRoutes } from './project-folders';
import { registerProjectRoutes } from './project-routes';
import type { ProjectStore } from './project-store';
import { createRequestedProjectFinder } from './requested-project';

export interface ProjectServices {
  context: CloudContext;
  accounts: AccountStore;
  projects: ProjectStore;
  conversations: ConversationStore;
  access: AccessNotifier;
  chats: Pick<ConversationModule, 'deleteConversations' | 'handOver'>;
  actors: Pick<ConversationActors, 'followHosts' | 'runtimeSession'>;
  onRemoved(): void;
}

export function createProjectModule(services: ProjectServices): CloudServiceModule {
  const requested = createRequestedProjectFinder(services.context, services.projects);
  return {
    name: 'projects',
    routes(app) {
      // Their addresses could otherwise be taken for a project's id.
      registerFolderRoutes(app, services, requested);
      registerMembershipRoutes(app, services, requested);
      registerProjectRoutes(app, services, requested);
    },
  };
}
