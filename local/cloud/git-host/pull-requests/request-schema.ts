import { z } from 'zod';

const number = z.number().int().positive();
const title = z.string().trim().min(1).max(1000);
const body = z.string().max(100_000);
const comment = body.refine((text) => text.trim() !== '', 'Enter a comment.');
const branch = z.string().min(1).max(1000);
/** The part of a list that is requested. The first page has the number 1. */
const page = {
  page: z.number().int().positive().default(1),
  limit: z.number().int().positive().max(1000).default(1000),
};

/** The schema for all requests about pull requests. Two endpoints accept these requests. */
export const pullRequestRequest = z.discriminatedUnion('action', [
  z.object({
    action: z.literal('list'),
    state: z.enum(['open', 'closed', 'merged', 'all']).default('open'),
    head: branch.optional(),
    base: branch.optional(),
    ...page,
  }),
  z.object({
    action: z.literal('find'),
    head: branch,
    base: branch,
    state: z.enum(['open', 'closed']).default('open'),
  }),
  z.object({ action: z.literal('get'), number }),
  z.object({ action: z.literal('create'), head: branch, base: branch, title, body }),
  z.object({
    action: z.literal('edit'),
    number,
    title: title.optional(),
    body: body.optional(),
  }),
  z.object({ action: z.literal('files.list'), number, ...page }),
  z.object({ action: z.literal('activity'), number }),
  z.object({ action: z.literal('comments.list'), number, ...page }),
  z.object({ action: z.literal('comments.get'), number, comment_id: number }),
  z.object({ action: z.literal('comments.create'), number, body: comment }),
  z.object({
    action: z.literal('comments.upsert'),
    number,
    body: comment,
    comment_id: number.nullish(),
  }),
  z.object({ action: z.literal('merge.policy'), number }),
  z.object({
    action: z.literal('merge'),
    number,
    method: z.literal('squash').default('squash'),
    expected_head: z.string(),
  }),
  z.object({ action: z.literal('merge.result'), number }),
]);

type Request = z.output<typeof pullRequestRequest>;
export type PullRequestRequest<Action extends Request['action']> = Extract<
  Request,
  { action: Action }
>;

/** The actions that only the project's owner may use. All others are available to every member. */
export const OWNER_ACTIONS: Request['action'][] = ['create', 'edit', 'merge'];
