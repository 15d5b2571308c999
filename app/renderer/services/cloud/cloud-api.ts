/*
 * Merges the request groups of all areas into one flat object, so callers need a single client.
 * The groups share one namespace: if two of them used the same method name, the later one would
 * silently replace the earlier.
 */
import { actorRequests } from './actors/actor-requests';
import { attachmentRequests } from './attachments/attachment-requests';
import { conversationRequests } from './conversations/conversation-requests';
import { searchRequests } from './conversations/search-requests';
import { sharingRequests } from './conversations/sharing-requests';
import { credentialRequests } from './credentials/credential-requests';
import { membershipRequests } from './projects/membership-requests';
import { projectRequests } from './projects/project-requests';

/** The client for the cloud service's REST API. */
export const cloudApi = {
  ...projectRequests,
  ...membershipRequests,
  ...conversationRequests,
  ...searchRequests,
  ...sharingRequests,
  ...actorRequests,
  ...attachmentRequests,
  ...credentialRequests,
};

/**
 * Derived from the object, so a method added to a group appears here without further changes.
 */
export type CloudApiClient = typeof cloudApi;
