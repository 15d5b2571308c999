/*
 * Keeps track of which folder on which computer holds a project, and which repository the project
 * comes from. Linking a folder first checks that no other project uses it, then saves the
 * checkout, and then updates the repository if the caller is the owner. The schemas and the
 * repository update are exported, because creating a project needs the same steps.
 */
import type { Hono } from 'hono';
import { z } from 'zod';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import { type CloudEnvironment, CloudError } from '../service-module';
import type { Checkout, CheckoutFacts } from './checkout-store';
import type { ProjectStore } from './project-store';
import type { ProjectServices } from './projects';
import type { ProjectLookup } from './requested-project';

const text = z.string().min(1).max(4096);

export const checkoutFacts = z.object({
  device_id: text,
  local_path: text,
  realpath_key: text,
  git_remote_fingerprint: text,
  git_root_fingerprint: text,
  checkout_kind: z.enum(['primary', 'worktree', 'unknown']),
  origin_runtime_id: optional(text),
});

export const repositoryIdentity = z.object({
  provider: z.literal('github'),
  provider_host: text,
  provider_repository_id: text,
  repository_full_name: text,
  repository_owner_id: optional(text),
  default_branch: optional(text),
  visibility: text,
  canonical_clone_url_hash: text,
});
type Repository = z.output<typeof repositoryIdentity>;

const registrationBody = z.object({
  checkout: checkoutFacts,
  repository: optional(repositoryIdentity),
});
const deviceBody = z.object({
  suggested_name: optional(z.string().max(200)),
  platform: optional(z.string().max(50)),
  origin_runtime_id: optional(text),
  runtime_generation: optional(z.number().int()),
});

/**
 * Stores the repository's identity as JSON if the user owns the project. A member's request is
 * ignored without an error, so that members can link their own folders with the same request. Null
 * means that the request names no repository, and leaves the stored one in place.
 */
export function updateProjectRepository(
  projects: ProjectStore,
  userId: string,
  projectId: string,
  repository: Repository | null,
): void {
  const project = projects.project(projectId);
  if (!repository || !project || projects.role(userId, projectId) !== 'owner') return;
  const repositoryJson = JSON.stringify(repository);
  // Sending the same identity again writes nothing, so updated_at doesn't change.
  if (project.repository === repositoryJson) return;
  // A provider that was already chosen is kept. For example, null becomes 'github', but 'vostrel'
  // stays 'vostrel'.
  projects.update(projectId, {
    repository: repositoryJson,
    source_provider: project.source_provider ?? 'github',
  });
}

/** Links a folder on the user's computer to a project. Throws an error if the folder belongs to another project. */
function linkFolder(
  projects: ProjectStore,
  userId: string,
  projectId: string,
  facts: CheckoutFacts,
): Checkout {
  const existingCheckout = projects.checkoutAt(userId, facts.device_id, facts.realpath_key);
  // A folder that is already linked to this same project passes, and its checkout is saved again
  // with the new facts.
  if (existingCheckout && existingCheckout.project_id !== projectId) {
    const name = projects.project(existingCheckout.project_id)?.name ?? 'another project';
    throw new CloudError(409, 'folder_already_linked', `This folder is already linked to ${name}.`);
  }
  // A project has only one folder on each computer. So if another folder is linked, the project was moved.
  const checkoutOnDevice = projects
    .checkoutsOf(projectId, userId)
    .find(({ device_id }) => device_id === facts.device_id);
  // For example, if the project is linked to /home/a on this computer and the request names
  // /home/b, the first lookup finds nothing and the second finds the checkout of /home/a, which is
  // then moved. On a computer without the project, both find nothing and the checkout is just
  // saved.
  const hasMoved = !existingCheckout && checkoutOnDevice !== undefined;
  if (hasMoved) projects.moveCheckout(facts.realpath_key, checkoutOnDevice.id);
  return projects.saveCheckout(userId, projectId, facts);
}

/**
 * Lists the fields that are sent to the application. A field added to the checkout isn't sent
 * until it is added here too.
 */
const bindingRecord = (checkout: Checkout) => ({
  id: checkout.id,
  project_id: checkout.project_id,
  device_id: checkout.device_id,
  origin_runtime_id: checkout.origin_runtime_id,
  local_path: checkout.local_path,
  realpath_key: checkout.realpath_key,
  checkout_kind: checkout.checkout_kind,
});

/** Registers the endpoints for users' computers, and for the folders on them that contain projects. */
export function registerFolderRoutes(
  app: Hono<CloudEnvironment>,
  { projects, actors }: ProjectServices,
  { projectOf }: ProjectLookup,
): void {
  app.put('/projects/devices/:device', (c) => {
    const body = readBody(c, deviceBody);
    projects.registerDevice(c.get('caller').userId, c.req.param('device'), body);
    // The device may have been stored with a different runtime ID, so this call has to come after
    // registerDevice.
    actors.followHosts();
    return c.json({ device_id: c.req.param('device') });
  });

  app.get('/projects/devices/:device/checkouts', (c) =>
    c.json(
      projects.checkoutsOnDevice(c.get('caller').userId, c.req.param('device')).map(bindingRecord),
    ),
  );

  app.post('/chat/conversations/project-checkouts/:id', (c) => {
    const { id } = projectOf(c);
    const { userId } = c.get('caller');
    const { checkout, repository } = readBody(c, registrationBody);
    // Comes before the repository update, so that a refused folder leaves the project's repository
    // unchanged.
    const linked = linkFolder(projects, userId, id, checkout);
    updateProjectRepository(projects, userId, id, repository);
    return c.json(bindingRecord(linked));
  });
}
