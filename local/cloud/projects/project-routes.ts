/*
 * Creates, lists, changes and deletes projects, and describes them as the caller's computer should
 * see them. A handler gets the stored project, picks the checkout that fits the request, and
 * combines both with the caller's role, chat count and the state of the owner's computers into one
 * record. Changes are written first, and the members are told afterwards. Creating a project with
 * a folder that is already linked opens the existing project instead.
 */
import type { Context, Hono } from 'hono';
import { z } from 'zod';
import { createCheckoutPresenceCheck } from '../conversations/new-chat-host';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import { type CloudEnvironment, CloudError } from '../service-module';
import type { Checkout } from './checkout-store';
import { checkoutFacts, repositoryIdentity, updateProjectRepository } from './project-folders';
import { createProjectRecord } from './project-record';
import type { ProjectRow, ProjectStore } from './project-store';
import type { ProjectServices } from './projects';
import type { ProjectLookup } from './requested-project';

/**
 * The name is trimmed before its length is checked, so a name of three spaces is refused.
 */
const projectName = z.string().trim().min(1).max(200);
/**
 * An absent or unknown project_origin counts as 'imported' instead of making the request fail.
 */
const createBody = z.object({
  name: projectName,
  checkout: optional(checkoutFacts),
  repository: optional(repositoryIdentity),
  project_origin: z.enum(['new', 'imported']).catch('imported'),
  source_provider: optional(z.enum(['vostrel', 'github'])),
});
/**
 * Fields that are left out keep their stored values, because the store merges the changes into the
 * existing row.
 */
const updateBody = z.object({
  name: projectName.optional(),
  gradient: z.number().int().min(1).max(6).optional(),
  icon: z.string().max(50).optional(),
});
const foundationBody = z.object({
  source_user_message_id: z.string().min(1).max(4096),
  requested_library_or_stack: optional(z.string().trim().max(120)),
  reason: z.string().max(1000),
});

interface OpenedProject {
  projectId: string;
  checkout: Checkout | null;
}

/** Opens the project to which a folder is already linked, or creates a new project. */
function openProject(
  projects: ProjectStore,
  userId: string,
  { checkout, repository, ...project }: z.output<typeof createBody>,
): OpenedProject {
  const existingCheckout =
    checkout && projects.checkoutAt(userId, checkout.device_id, checkout.realpath_key);
  // For a folder that is already linked, the name, origin and provider in the request are ignored.
  // Only the repository can still be updated.
  let projectId = existingCheckout?.project_id;
  if (projectId) {
    updateProjectRepository(projects, userId, projectId, repository);
  } else {
    const hostOfNewProject = project.project_origin === 'new' ? 'vostrel' : null;
    // Used if the request names no provider. With a repository it is 'github'; without one, a new
    // project gets 'vostrel' and an imported one gets null.
    const defaultHost = repository ? 'github' : hostOfNewProject;
    projectId = projects.create(userId, {
      ...project,
      source_provider: project.source_provider ?? defaultHost,
      repository: repository && JSON.stringify(repository),
    });
  }
  // The checkout is saved for an existing project too, so that its facts match the latest request.
  // A request without a folder gives null.
  return { projectId, checkout: checkout && projects.saveCheckout(userId, projectId, checkout) };
}

export function registerProjectRoutes(
  app: Hono<CloudEnvironment>,
  services: ProjectServices,
  { projectOf, ownedProject }: ProjectLookup,
): void {
  const { context, projects, conversations, access, chats } = services;
  const isConnected = createCheckoutPresenceCheck(projects, services.actors);

  // Chooses the checkout whose path the caller sees. If the request names a device, only that
  // device counts: a project linked on 'laptop' gives null for 'desk', not the laptop's path.
  // Without a device, local_view=true also gives null, and otherwise the caller's first checkout
  // is used.
  function checkoutFor(c: Context<CloudEnvironment>, projectId: string): Checkout | null {
    const deviceId = c.req.header('X-Vostrel-Device-Id');
    const ownCheckouts = projects.checkoutsOf(projectId, c.get('caller').userId);
    if (deviceId) return ownCheckouts.find((checkout) => checkout.device_id === deviceId) ?? null;
    return c.req.query('local_view') === 'true' ? null : (ownCheckouts[0] ?? null);
  }

  // The list of projects passes its own counts, so that they are read once and not again for each
  // project.
  function describe(
    c: Context<CloudEnvironment>,
    project: ProjectRow,
    checkout: Checkout | null,
    counts = conversations.counts(c.get('caller').userId),
  ) {
    const { userId } = c.get('caller');
    const owner = projects.owner(project.id)?.account_id ?? '';
    const ownersFolders = projects.checkoutsOf(project.id, owner);
    // The owner counts as having the files even without a linked folder, so an owner is never told
    // that the host is away.
    const hasFiles = owner === userId || projects.checkoutsOf(project.id, userId).length > 0;
    // The host is away only if the owner has linked folders and none of them is connected. With
    // two folders, one connection is enough; with no folders, the value is false.
    return createProjectRecord(project, {
      role: context.projectRole(userId, project.id) ?? 'member',
      conversationCount: counts.get(project.id) ?? 0,
      deviceKnown: c.req.header('X-Vostrel-Device-Id') !== undefined,
      checkout,
      ownerHasFiles: ownersFolders.length > 0,
      isHostAway: !hasFiles && ownersFolders.length > 0 && !ownersFolders.some(isConnected),
    });
  }

  app.get('/projects/capabilities', (c) => c.json({ project_origin: true }));

  app.get('/projects', (c) => {
    const { userId } = c.get('caller');
    const counts = conversations.counts(userId);
    return c.json(
      projects
        .projectsOf(userId)
        .map((project) => describe(c, project, checkoutFor(c, project.id), counts)),
    );
  });

  app.post('/projects', (c) => {
    const { userId } = c.get('caller');
    const body = readBody(c, createBody);
    // The project, its owner and its checkout are saved together. If saving the checkout fails, no
    // project without its folder is left behind. The call returns a function, which runs on the
    // next line.
    const open = context.database.transaction(() => openProject(projects, userId, body));
    const { projectId, checkout }: OpenedProject = open();
    const project = projects.project(projectId);
    if (!project) throw new Error('The new project could not be saved.');
    return c.json(describe(c, project, checkout));
  });

  app.get('/projects/:id', (c) => {
    const project = projectOf(c);
    return c.json(describe(c, project, checkoutFor(c, project.id)));
  });

  app.patch('/projects/:id', (c) => {
    const { id } = ownedProject(c);
    projects.update(id, readBody(c, updateBody));
    for (const member of projects.members(id)) access.project(member.account_id, id, 'granted');
    // Reads the project again, because the row that was read before the update still has the old
    // values.
    return c.json(describe(c, projectOf(c), checkoutFor(c, id)));
  });

  app.delete('/projects/:id', (c) => {
    const { id } = ownedProject(c);
    // Read before the deletion, because the memberships are needed afterwards to tell these people
    // that their access has ended.
    const members = projects.members(id);
    // The project is deleted in a callback, so that a failure there also keeps its conversations
    // and their waiting prompts.
    chats.deleteConversations(conversations.ofProject(id), () => projects.delete(id));
    for (const member of members) access.project(member.account_id, id, 'revoked');
    services.onRemoved();
    return c.body(null, 204);
  });

  app.post('/projects/:id/open-in-finder', (c) => {
    projectOf(c);
    throw new CloudError(
      501,
      'not_supported',
      'Project folders can be opened only in the desktop application.',
    );
  });

  app.get('/projects/:id/foundation-policy', (c) => {
    const project = projectOf(c);
    return c.json({
      can_change: project.role === 'owner' && project.project_origin === 'new',
      foundation_exception: project.foundation_exception
        ? JSON.parse(project.foundation_exception)
        : null,
    });
  });

  app.put('/projects/:id/foundation-exception', (c) => {
    const { id } = ownedProject(c);
    const exception = readBody(c, foundationBody);
    // Uses || and not ??, because a text of spaces is trimmed to an empty one, which should be
    // stored as null too.
    const requested_library_or_stack = exception.requested_library_or_stack || null;
    const saved = {
      ...exception,
      requested_library_or_stack,
      created_at: new Date(context.now()).toISOString(),
    };
    // Replaces an earlier exception as a whole; nothing of the old one is merged in.
    projects.update(id, { foundation_exception: JSON.stringify(saved) });
    return c.json(saved);
  });
}
