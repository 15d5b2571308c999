import type { AccessChanges } from '../access-changes';
import type { CloudArea, CloudContext } from '../area';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { Conversations } from '../conversations/conversations';
import type { Accounts } from '../sign-in/accounts';
import { membershipRoutes } from './membership-routes';
import { folderRoutes } from './project-folders';
import { projectRoutes } from './project-routes';
import type { ProjectStore } from './project-store';
import { createRequestedProject } from './requested-project';

export interface ProjectServices {
  context: CloudContext;
  accounts: Accounts;
  projects: ProjectStore;
  conversations: ConversationStore;
  access: AccessChanges;
  chats: Pick<Conversations, 'deleteConversations' | 'handOver'>;
  actors: Pick<ConversationActors, 'followHosts' | 'runtimeSession'>;
  onRemoved(): void;
}

export function createProjects(services: ProjectServices): CloudArea {
  const requested = createRequestedProject(services.context, services.projects);
  return {
    name: 'projects',
    routes(app) {
      // Registers these routes first, because the others would treat a part of their paths as a project's ID.
      folderRoutes(app, services, requested);
      membershipRoutes(app, services, requested);
      projectRoutes(app, services, requested);
    },
  };
}
