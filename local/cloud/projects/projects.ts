import type { Context } from 'hono';
import { z } from 'zod';
import type { AccessChanges } from '../access-changes';
import {
  type CloudArea,
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type ProjectRole,
} from '../area';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { Conversations } from '../conversations/conversations';
import { readBody } from '../request-body';
import { emailAddress, optional } from '../request-fields';
import type { Accounts } from '../sign-in/accounts';
import { projectRecord, repositoryName } from './project-record';
import type {
  Checkout,
  CheckoutFacts,
  ProjectInvitationRow,
  ProjectRow,
  ProjectStore,
} from './project-store';

const text = z.string().min(1).max(4096);

const checkoutFacts = z.object({
  device_id: text,
  local_path: text,
  realpath_key: text,
  git_remote_fingerprint: text,
  git_root_fingerprint: text,
  checkout_kind: z.enum(['primary', 'worktree', 'unknown']),
  origin_runtime_id: optional(text),
});

const repositoryIdentity = z.object({
  provider: z.literal('github'),
  provider_host: text,
  provider_repository_id: text,
  repository_full_name: text,
  repository_owner_id: optional(text),
  default_branch: optional(text),
  visibility: text,
  canonical_clone_url_hash: text,
});

const projectName = z.string().trim().min(1).max(200);
const createBody = z.object({
  name: projectName,
  checkout: optional(checkoutFacts),
  repository: optional(repositoryIdentity),
  project_origin: z.enum(['new', 'imported']).catch('imported'),
  source_provider: optional(z.enum(['vostrel', 'github'])),
});
const registrationBody = z.object({
  checkout: checkoutFacts,
  repository: optional(repositoryIdentity),
});
const updateBody = z.object({
  name: projectName.optional(),
  gradient: z.number().int().min(1).max(6).optional(),
  icon: z.string().max(50).optional(),
});
const deviceBody = z.object({
  suggested_name: optional(z.string().max(200)),
  platform: optional(z.string().max(50)),
  origin_runtime_id: optional(text),
  runtime_generation: optional(z.number().int()),
});
const memberBody = z.object({ email: emailAddress });
const foundationBody = z.object({
  source_user_message_id: text,
  requested_library_or_stack: optional(z.string().trim().max(120)),
  reason: z.string().max(1000),
});

type Repository = z.output<typeof repositoryIdentity>;

const notFound = (code: string, message: string) => new CloudError(404, code, message);

export interface ProjectServices {
  context: CloudContext;
  accounts: Accounts;
  projects: ProjectStore;
  conversations: ConversationStore;
  access: AccessChanges;
  chats: Pick<Conversations, 'deleteConversations' | 'handOver'>;
  actors: Pick<ConversationActors, 'followHosts'>;
}

export function createProjects(services: ProjectServices): CloudArea {
  const { context, accounts, projects, conversations, access, actors, chats } = services;
  const { database } = context;

  function projectOf(
    c: Context<CloudEnvironment>,
    id = c.req.param('id') ?? '',
  ): ProjectRow & { role: ProjectRole } {
    const project = projects.project(id);
    const role = context.projectRole(c.get('caller').userId, id);
    if (!project || !role) throw notFound('project_not_found', 'Project not found.');
    return { ...project, role };
  }

  function ownedProject(c: Context<CloudEnvironment>) {
    const project = projectOf(c);
    if (project.role !== 'owner') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    return project;
  }

  /** The caller's folder of a project on the computer that the request names, or says nothing about. */
  function checkoutFor(c: Context<CloudEnvironment>, projectId: string): Checkout | null {
    const deviceId = c.req.header('X-Vostrel-Device-Id');
    const own = projects.checkoutsOf(projectId, c.get('caller').userId);
    if (deviceId) return own.find((checkout) => checkout.device_id === deviceId) ?? null;
    return c.req.query('local_view') === 'true' ? null : (own[0] ?? null);
  }

  function describe(
    c: Context<CloudEnvironment>,
    project: ProjectRow,
    checkout: Checkout | null,
    counts = conversations.counts(c.get('caller').userId),
  ) {
    const owner = projects.owner(project.id)?.account_id ?? '';
    return projectRecord(project, {
      role: context.projectRole(c.get('caller').userId, project.id) ?? 'member',
      conversationCount: counts.get(project.id) ?? 0,
      deviceKnown: c.req.header('X-Vostrel-Device-Id') !== undefined,
      checkout,
      ownerHasFiles: projects.checkoutsOf(project.id, owner).length > 0,
    });
  }

  /** A project's repository is what its owner's folder says; a folder that says nothing changes nothing. */
  function noteRepository(userId: string, projectId: string, repository: Repository | null) {
    const project = projects.project(projectId);
    if (!repository || !project || projects.role(userId, projectId) !== 'owner') return;
    const known = JSON.stringify(repository);
    if (project.repository === known) return;
    projects.update(projectId, {
      repository: known,
      source_provider: project.source_provider ?? 'github',
    });
  }

  const openProject = database.transaction(
    (userId: string, body: z.output<typeof createBody>): Checkout | string => {
      const { checkout, repository } = body;
      const known =
        checkout && projects.checkoutAt(userId, checkout.device_id, checkout.realpath_key);
      const projectId =
        known?.project_id ??
        projects.create(userId, {
          name: body.name,
          project_origin: body.project_origin,
          source_provider: body.source_provider ?? (repository ? 'github' : null),
          repository: repository && JSON.stringify(repository),
        });
      if (known) noteRepository(userId, projectId, repository);
      return checkout ? projects.saveCheckout(userId, projectId, checkout) : projectId;
    },
  );

  function linkFolder(userId: string, projectId: string, facts: CheckoutFacts): Checkout {
    const known = projects.checkoutAt(userId, facts.device_id, facts.realpath_key);
    if (known && known.project_id !== projectId) {
      const name = projects.project(known.project_id)?.name ?? 'another project';
      throw new CloudError(
        409,
        'folder_already_linked',
        `This folder is already linked to ${name}.`,
      );
    }
    return projects.saveCheckout(userId, projectId, facts);
  }

  function removeMember(projectId: string, memberId: string) {
    const others = projects.members(projectId).map((member) => member.account_id);
    chats.handOver(projectId, memberId, () => projects.removeMember(projectId, memberId));
    access.project(memberId, projectId, 'revoked');
    for (const userId of others) {
      if (userId !== memberId) access.project(userId, projectId, 'granted');
    }
  }

  /** Only profiles of this computer can be told of an invitation. */
  const emailStatus = (invitation: ProjectInvitationRow) =>
    accounts.byEmail(invitation.email) ? 'sent' : 'failed';

  const membershipsOf = (projectId: string) => ({
    members: projects.members(projectId).flatMap(({ account_id, role }) => {
      const account = accounts.byId(account_id);
      if (!account) return [];
      const { primary_email, display_name } = account;
      return [{ user_id: account_id, email: primary_email, display_name, role }];
    }),
    invitations: projects.pendingInvitationsOf(projectId).map((invitation) => ({
      invitation_id: invitation.id,
      email: invitation.email,
      email_status: emailStatus(invitation),
    })),
  });

  const invitationsFor = (c: Context<CloudEnvironment>) => {
    const account = accounts.byId(c.get('caller').userId);
    return projects.invitationsFor(account?.primary_email ?? '').map((invitation) => ({
      invitation_id: invitation.id,
      project_name: invitation.project_name,
      invited_by: accounts.byId(invitation.invited_by)?.display_name ?? '',
      invited_email: invitation.email,
      status: invitation.status,
      created_at: invitation.created_at,
      responded_at: invitation.responded_at,
    }));
  };

  function answerInvitation(c: Context<CloudEnvironment>, status: 'accepted' | 'declined') {
    const { userId } = c.get('caller');
    const invitation = projects.invitation(c.req.param('invitation') ?? '');
    const addressed = invitation?.email === accounts.byId(userId)?.primary_email;
    if (!invitation || !addressed || !projects.respond(invitation, userId, status)) {
      throw notFound('invitation_not_found', 'This invitation is no longer available.');
    }
    const projectId = invitation.project_id;
    for (const member of projects.members(projectId)) {
      access.project(member.account_id, projectId, 'granted');
    }
    return projectId;
  }

  const bindingRecord = (checkout: Checkout) => ({
    id: checkout.id,
    project_id: checkout.project_id,
    device_id: checkout.device_id,
    origin_runtime_id: checkout.origin_runtime_id,
    local_path: checkout.local_path,
    realpath_key: checkout.realpath_key,
    checkout_kind: checkout.checkout_kind,
  });

  return {
    name: 'projects',
    routes(app) {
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
        const opened = openProject(c.get('caller').userId, readBody(c, createBody)) as
          | Checkout
          | string;
        const checkout = typeof opened === 'string' ? null : opened;
        const project = projects.project(checkout?.project_id ?? String(opened));
        if (!project) throw new Error('A new project was not stored.');
        return c.json(describe(c, project, checkout));
      });

      // These come before the routes of one project, whose ids they could otherwise be.
      app.put('/projects/devices/:device', (c) => {
        const body = readBody(c, deviceBody);
        projects.registerDevice(c.get('caller').userId, c.req.param('device'), body);
        actors.followHosts();
        return c.json({ device_id: c.req.param('device') });
      });
      app.get('/projects/devices/:device/checkouts', (c) =>
        c.json(
          projects
            .checkoutsOnDevice(c.get('caller').userId, c.req.param('device'))
            .map(bindingRecord),
        ),
      );
      app.get('/projects/invitations/notifications', (c) => c.json(invitationsFor(c)));
      app.get('/projects/invitations/pending', (c) =>
        c.json(invitationsFor(c).filter(({ status }) => status === 'pending')),
      );
      app.post('/projects/invitations/:invitation/accept', (c) =>
        c.json({ project_id: answerInvitation(c, 'accepted') }),
      );
      app.post('/projects/invitations/:invitation/decline', (c) => {
        answerInvitation(c, 'declined');
        return c.body(null, 204);
      });

      app.get('/projects/:id', (c) => {
        const project = projectOf(c);
        return c.json(describe(c, project, checkoutFor(c, project.id)));
      });

      app.patch('/projects/:id', (c) => {
        const { id } = ownedProject(c);
        projects.update(id, readBody(c, updateBody));
        for (const member of projects.members(id)) access.project(member.account_id, id, 'granted');
        return c.json(describe(c, projectOf(c), checkoutFor(c, id)));
      });

      app.delete('/projects/:id', (c) => {
        const { id } = ownedProject(c);
        const members = projects.members(id);
        chats.deleteConversations(conversations.ofProject(id), () => projects.delete(id));
        for (const member of members) access.project(member.account_id, id, 'revoked');
        return c.body(null, 204);
      });

      app.delete('/projects/:id/membership', (c) => {
        const { id, role } = projectOf(c);
        if (role === 'owner') {
          throw new CloudError(409, 'owner_cannot_leave', 'The owner cannot leave the project.');
        }
        removeMember(id, c.get('caller').userId);
        return c.body(null, 204);
      });

      app.post('/projects/:id/open-in-finder', (c) => {
        projectOf(c);
        throw new CloudError(
          501,
          'not_supported',
          'Project folders open from the desktop application.',
        );
      });

      app.get('/projects/:id/memberships', (c) => c.json(membershipsOf(projectOf(c).id)));

      app.post('/projects/:id/members', (c) => {
        const { id } = ownedProject(c);
        const { email } = readBody(c, memberBody);
        const account = accounts.byEmail(email);
        if (account && projects.role(account.id, id)) {
          throw new CloudError(409, 'already_member', 'This person already has access.');
        }
        const { userId } = c.get('caller');
        const pending = projects.pendingInvitationsOf(id).find((entry) => entry.email === email);
        if (!pending) projects.invite(id, email, userId);
        if (account) access.project(account.id, id, 'granted');
        return c.json(membershipsOf(id));
      });

      app.delete('/projects/:id/members/:member', (c) => {
        const { id } = ownedProject(c);
        const member = c.req.param('member');
        const role = projects.role(member, id);
        if (role === 'owner') {
          throw new CloudError(409, 'owner_cannot_leave', 'The owner cannot leave the project.');
        }
        if (!role) throw notFound('member_not_found', 'This person has no access.');
        removeMember(id, member);
        return c.body(null, 204);
      });

      app.delete('/projects/:id/invitations/:invitation', (c) => {
        const { id } = ownedProject(c);
        const invitation = projects.invitation(c.req.param('invitation'));
        if (projects.revokeInvitation(c.req.param('invitation'), id) === 0) {
          throw notFound('invitation_not_found', 'This invitation is no longer available.');
        }
        const account = accounts.byEmail(invitation?.email ?? '');
        // Nothing was granted and nothing is lost: the window reads its invitations again.
        if (account) access.project(account.id, id, 'granted');
        return c.body(null, 204);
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
        const requested_library_or_stack = exception.requested_library_or_stack || null;
        const saved = {
          ...exception,
          requested_library_or_stack,
          created_at: new Date(context.now()).toISOString(),
        };
        projects.update(id, { foundation_exception: JSON.stringify(saved) });
        return c.json(saved);
      });

      app.post('/chat/conversations/project-checkouts/:id', (c) => {
        const { id } = projectOf(c);
        const { userId } = c.get('caller');
        const { checkout, repository } = readBody(c, registrationBody);
        const linked = linkFolder(userId, id, checkout);
        noteRepository(userId, id, repository);
        return c.json(bindingRecord(linked));
      });

      app.get('/chat/projects/:id/repository-pull-requests/scope', (c) => {
        const project = projectOf(c);
        return c.json({
          project_id: project.id,
          access_role: project.role,
          source_provider: project.source_provider,
          repository_full_name: repositoryName(project),
        });
      });
    },
  };
}
