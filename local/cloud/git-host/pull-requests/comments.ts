/*
 * Lists, reads, writes and displays the comments of a pull request. Writing stores the comment
 * first and then publishes a message to each project member, while the other methods only read.
 * Project membership is not checked here, so callers must have done that before.
 */
import type { ProjectStore } from '../../projects/project-store';
import { type Caller, type CloudContext, CloudError } from '../../service-module';
import type { AccountStore } from '../../sign-in/accounts';
import { createResultPage } from './pagination';
import type { Comment, PullRequestStore } from './pull-request-store';
import { createCommentRecord, getNameAndEmail } from './records';
import type { PullRequestRequest } from './request-schema';

/**
 * The limit applies to the display format only; the paged list uses the limit of its request.
 */
const MAX_SHOWN_COMMENTS = 50;

export function createPullRequestCommentManager(
  context: Pick<CloudContext, 'projectRole' | 'publish'>,
  accounts: AccountStore,
  projects: Pick<ProjectStore, 'members'>,
  store: PullRequestStore,
) {
  function commentOf(projectId: string, number: number, id: number): Comment {
    const comment = store.comment(projectId, number, id);
    if (!comment) throw new CloudError(404, 'comment_not_found', 'Comment not found.');
    return comment;
  }

  /** Notifies the members of the project, so that an open pull request shows the comment immediately. */
  function notifyMembers(comment: Comment, projectId: string, number: number) {
    for (const { account_id } of projects.members(projectId)) {
      // The message carries only the project and the number, not the text, so a client has to load
      // the comment itself.
      const message = { type: 'pull_request.commented', project_id: projectId, number };
      context.publish(`chat:user:${account_id}`, message);
    }
    return createCommentRecord(accounts, comment);
  }

  return {
    list(projectId: string, { number, page, limit }: PullRequestRequest<'comments.list'>) {
      // Asks for one comment more than the page holds, to reveal whether another page follows.
      // Page 3 with a limit of 20 skips 40 comments and asks for 21.
      const comments = store.comments(projectId, number, limit + 1, (page - 1) * limit);
      return createResultPage(
        comments.map((comment) => createCommentRecord(accounts, comment)),
        { page, limit },
      );
    },

    read: (projectId: string, { number, comment_id }: PullRequestRequest<'comments.get'>) =>
      createCommentRecord(accounts, commentOf(projectId, number, comment_id)),

    /** Adds a comment, or changes the text of an existing one. */
    write(
      { userId }: Caller,
      projectId: string,
      { number, body, comment_id }: Omit<PullRequestRequest<'comments.upsert'>, 'action'>,
    ) {
      if (!comment_id) {
        return notifyMembers(store.addComment(projectId, number, userId, body), projectId, number);
      }
      // This lookup must come before the change, because changeComment gets only the comment's id.
      // Here the id is looked up together with the project and pull request from the request, and
      // an unknown comment ends with a 404.
      const { author_id } = commentOf(projectId, number, comment_id);
      // The project owner may also edit comments that others wrote.
      if (author_id !== userId && context.projectRole(userId, projectId) !== 'owner') {
        throw new CloudError(403, 'not_your_comment', 'You can edit only your own comments.');
      }
      return notifyMembers(store.changeComment(comment_id, body), projectId, number);
    },

    /** Returns the oldest comments, up to a limit, in the format that the application displays. */
    shown(projectId: string, number: number) {
      // The 51st comment is never returned. It only sets commentsHasMore, so exactly 50 comments
      // give false.
      const comments = store.comments(projectId, number, MAX_SHOWN_COMMENTS + 1, 0);
      return {
        comments: comments.slice(0, MAX_SHOWN_COMMENTS).map((comment) => {
          const { name, email } = getNameAndEmail(accounts, comment.author_id);
          return {
            id: comment.id,
            author: name,
            authorEmail: email,
            avatarUrl: null,
            body: comment.body,
            createdAt: comment.created_at,
            updatedAt: comment.updated_at,
          };
        }),
        commentsHasMore: comments.length > MAX_SHOWN_COMMENTS,
      };
    },
  };
}
