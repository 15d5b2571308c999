/*
 * Lets people join and leave projects, and lets owners decide who has access. Requests about one
 * project get it from projectOf or ownedProject before anything changes, while answers to
 * invitations depend on the caller's account and the invitation ID. Removals and answers go
 * through the member manager, which also reports the change to the people affected. Creating and
 * revoking invitations write to the store here, so these handlers call access.project themselves.
 */
import type { Hono } from 'hono';
import { z } from 'zod';
import { readBody } from '../request-body';
import { emailAddress } from '../request-fields';
import { type CloudEnvironment, CloudError } from '../service-module';
import { createInvitationNotFoundError, createProjectMemberManager } from './project-members';
import type { ProjectServices } from './projects';
import type { ProjectLookup } from './requested-project';

const memberBody = z.object({ email: emailAddress });

const ownerStays = () =>
  new CloudError(409, 'owner_cannot_leave', 'The owner cannot leave the project.');

export function registerMembershipRoutes(
  app: Hono<CloudEnvironment>,
  services: ProjectServices,
  { projectOf, ownedProject }: ProjectLookup,
): void {
  const { accounts, projects, access } = services;
  const { removeMember, membershipsOf, invitationsFor, answerInvitation } =
    createProjectMemberManager(services);

  app.get('/projects/invitations/notifications', (c) =>
    c.json(invitationsFor(c.get('caller').userId)),
  );
  app.post('/projects/invitations/:invitation/accept', (c) =>
    c.json({
      project_id: answerInvitation(c.get('caller').userId, c.req.param('invitation'), 'accepted'),
    }),
  );
  app.post('/projects/invitations/:invitation/decline', (c) => {
    answerInvitation(c.get('caller').userId, c.req.param('invitation'), 'declined');
    return c.body(null, 204);
  });

  app.delete('/projects/:id/membership', (c) => {
    const { id, role } = projectOf(c);
    // Without this check, the owner's membership would be deleted and projects.owner would find
    // nobody for the project.
    if (role === 'owner') throw ownerStays();
    removeMember(id, c.get('caller').userId);
    return c.body(null, 204);
  });

  app.get('/projects/:id/memberships', (c) => c.json(membershipsOf(projectOf(c).id)));

  app.post('/projects/:id/members', (c) => {
    const { id } = ownedProject(c);
    const { email } = readBody(c, memberBody);
    const account = accounts.byEmail(email);
    // An address without an account has no role to check, but can still be invited. The check also
    // covers the owner's own address.
    if (account && projects.role(account.id, id)) {
      throw new CloudError(
        409,
        'already_member',
        'This person already has access to this project.',
      );
    }
    const { userId } = c.get('caller');
    // Inviting the same address twice keeps one pending invitation, and the second request still
    // returns the current list. An answered invitation isn't in this list, so it doesn't stop a
    // new one.
    const pending = projects.pendingInvitationsOf(id).find((entry) => entry.email === email);
    if (!pending) projects.invite(id, email, userId);
    if (account) access.project(account.id, id, 'granted');
    return c.json(membershipsOf(id));
  });

  app.delete('/projects/:id/members/:member', (c) => {
    const { id } = ownedProject(c);
    const member = c.req.param('member');
    const role = projects.role(member, id);
    if (role === 'owner') throw ownerStays();
    if (!role)
      throw new CloudError(404, 'member_not_found', 'This person has no access to this project.');
    removeMember(id, member);
    return c.body(null, 204);
  });

  app.delete('/projects/:id/invitations/:invitation', (c) => {
    const { id } = ownedProject(c);
    // Read before the deletion, because the email is needed afterwards to find the account. This
    // lookup isn't limited to the project, but the deletion is: an invitation of another project,
    // or an answered one, deletes 0 rows and ends in the 404 error.
    const invitation = projects.invitation(c.req.param('invitation'));
    if (projects.revokeInvitation(c.req.param('invitation'), id) === 0) {
      throw createInvitationNotFoundError();
    }
    const account = accounts.byEmail(invitation?.email ?? '');
    // Makes the windows of the invited user reload the list of invitations.
    if (account) access.project(account.id, id, 'granted');
    return c.body(null, 204);
  });
}
