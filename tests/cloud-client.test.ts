/*
 * Tests the window's client for the cloud service from inside a page. Each test sends a script to
 * the page through `ask`, and compares the plain values that the script returns. All tests share
 * one page, which is opened once, and those that need a project or a chat create their own. Two
 * tests first make the service fail for a limited number of requests, to see which failures the
 * client hides and which it reports.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

let window: WindowPage;

/** Runs a script in the page. In the script, `api` is the window's client for the cloud service. */
const ask = <Answer>(script: string): Promise<Answer> =>
  window.page.evaluate(`(async () => { const api = clients.cloudApi; ${script} })()`);

// The clients are loaded after the page has opened, because navigating would discard the global
// `clients` that the scripts use.
beforeAll(async () => {
  window = await prepareWindowPage();
  await window.open();
  await loadClients(window.page);
});

afterAll(() => window.close());

it("the window's client can create, share, rename and delete projects", async () => {
  // Asks for the project once more after deleting it, and reduces the error to the two compared
  // fields. `people` adds up members and invitations, so the creator and the added address make 2,
  // whichever list the address is in.
  const answer = await ask(`
    const { id } = await api.createProject({ name: 'Checkout', project_origin: 'new' });
    await api.addProjectMember(id, 'collaborator@vostrel.localhost');
    const { members, invitations } = await api.getProjectMembershipState(id);
    const renamed = await api.updateProject(id, { name: 'Till' });
    const listed = await api.listProjects();
    await api.deleteProject(id);
    const failure = await api.getProject(id).catch(({ message, status }) => ({ message, status }));
    return {
      renamed, listed: listed.map(({ name }) => name), people: members.length + invitations.length,
      hasAccess: await api.hasProjectAccess(id), failure,
    };
  `);
  // The list has to match exactly, so a test that leaves a project behind must not run before this
  // one.
  expect(answer).toEqual({
    renamed: expect.objectContaining({
      name: 'Till',
      project_origin: 'new',
      shareable: false,
      foundation_exception: null,
    }),
    listed: ['Till'],
    people: 2,
    hasAccess: false,
    failure: { message: 'Failed to get project', status: 404 },
  });
});

it("the window's client can send prompts, and search, pin, archive and delete chats", async () => {
  // The first chat only serves to find out the user's ID. The same command is then submitted
  // twice: because both have the ID `first`, the second must return the same sequence number and
  // must not add another prompt. The statuses are also requested with a duplicate ID.
  const answer = await ask(`
    const me = (await api.createConversation({})).user_id;
    const { id } = await api.createConversation({});
    const command = {
      command_id: 'first', conversation_id: id, author_id: me,
      kind: 'send', content: 'Which totals are wrong?',
      metadata: { model_selection: { provider: 'openai', model_id: 'any' } },
    };
    const sent = await api.submitCollaboratorPrompt(command);
    const again = await api.submitCollaboratorPrompt(command);
    const [projection, revision, statuses, usage] = await Promise.all([
      api.getActorConversationProjection(id, { limit: 10 }),
      api.getActorProjectionRevision(id),
      api.getActorStatuses([id, id]),
      api.getContextUsage(id),
    ]);
    const { results } = await api.searchConversations({ query: 'totals' });
    const pinned = await api.setConversationPinned(id, true, []);
    await api.cancelConversationActor(id, me, 'first');
    await api.updateConversation(id, { status: 'archived' });
    const archived = await api.listArchivedConversations();
    await api.deleteConversation(id);
    return {
      isSame: sent.actor_sequence === again.actor_sequence, status: sent.status,
      contents: projection.commands.map(({ command }) => command.content),
      isRevised: revision === projection.control.revision && id in statuses,
      window: usage.estimate.context_window_tokens > 0,
      found: results.map((hit) => hit.conversation_id === id && hit.match.kind),
      pinned: pinned.sections[0].items.map((item) => item.id === id),
      archived: archived.map((item) => item.id === id),
      hasAccess: await api.hasConversationAccess(id),
    };
  `);
  // The only hit is of the kind `title`, although the script sets no title: the searched word
  // occurs just in the prompt. The lists with one entry also show that the first, empty chat was
  // neither pinned nor archived.
  expect(answer).toEqual({
    isSame: true,
    status: 'accepted',
    contents: ['Which totals are wrong?'],
    isRevised: true,
    window: true,
    found: ['title'],
    pinned: [true],
    archived: [true],
    hasAccess: false,
  });
});

it("the window's client can upload and download attachments, even if the cloud service fails temporarily", async () => {
  // Makes the first two matching requests fail. The script doesn't repeat anything itself, so it
  // succeeds only if the client does.
  await window.call('POST', '/test/faults', {
    kind: 'status',
    status: 503,
    path: '/chat/conversations/*/attachments/by-id/*/content',
    times: 2,
  });
  // Deletes the attachment twice on purpose: if the second deletion were rejected, the whole
  // script would fail.
  const answer = await ask(`
    const { id } = await api.createConversation({});
    const file = new File(['Totals: 12'], 'totals.txt', { type: 'text/plain' });
    const record = await api.uploadAttachment(id, file);
    const { allowed } = await api.preflightAttachments(id, [record.attachment_id]);
    const bytes = await api.getAttachmentContent(id, record.attachment_id);
    await api.deleteAttachment(id, record.attachment_id);
    await api.deleteAttachment(id, record.attachment_id);
    const gone = await api.getAttachmentContent(id, record.attachment_id)
      .catch(({ name, code, retryable }) => ({ name, code, retryable }));
    return {
      allowed, text: new TextDecoder().decode(bytes), size: record.size, gone,
      left: await api.listAttachments(id),
    };
  `);
  // `Totals: 12` has 10 ASCII characters, hence 10 bytes. Status 404 is reported as final, unlike
  // the 503 that the client got over before.
  expect(answer).toEqual({
    allowed: true,
    text: 'Totals: 12',
    size: 10,
    gone: { name: 'FilePreviewError', code: 'HTTP_404', retryable: false },
    left: [],
  });
});

it('the API client in the application window loads the available models and the balance of AI credits', async () => {
  const answer = await ask<{ models: number; source: string; ready: boolean }>(`
    const availability = await api.getProviders();
    const { onboarding_complete } = await api.getReadiness();
    const credits = await api.getManagedInferenceCredits();
    return {
      models: availability.model_catalog.length, ready: onboarding_complete, source: credits.source,
    };
  `);
  // The number of models may change, so only an empty catalog fails.
  expect(answer.models).toBeGreaterThan(0);
  expect(answer).toMatchObject({ ready: false, source: 'wallet' });
});

it("if sending a prompt fails with status 503, the window's client reports that the prompt may have arrived anyway", async () => {
  // A single failure is enough here. If the client silently repeated the prompt, the second
  // attempt would get through, `catch` would not run, and the comparison below would fail.
  await window.call('POST', '/test/faults', {
    kind: 'status',
    status: 503,
    path: '/agents/conversation-actors/*/commands',
    times: 1,
  });
  const failure = await ask(`
    const { id, user_id } = await api.createConversation({});
    return api.submitCollaboratorPrompt({
      command_id: 'lost', conversation_id: id, author_id: user_id,
      kind: 'send', content: 'Hello', metadata: {},
    }).catch(({ name, classification, retryable }) => ({ name, classification, retryable }));
  `);
  // Status 503 doesn't tell whether the service has stored the prompt. Retrying is still possible,
  // because a repeated `command_id` doesn't add a second prompt, as the test of sending prompts
  // shows.
  expect(failure).toEqual({
    name: 'ChatApiError',
    classification: 'submission_ambiguous',
    retryable: true,
  });
});
