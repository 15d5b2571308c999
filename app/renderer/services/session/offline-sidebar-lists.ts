import type { SidebarResponse } from '../cloud/conversations/conversation-requests';
import { removeQueryString } from './offline-cache-key';

/** Starts with the path of the sidebar's requests, so that outdated lists are deleted together with them. */
const getListPath = (list: string) => `/chat/sidebar?list=${list}`;
const getPinnedListPath = (projectId: string | null) => getListPath(`pinned:${projectId ?? ''}`);

/**
 * Returns the paths under which the lists of chats in the response to this request are saved. Returns an empty array
 * for all other requests, including those for further pages of a list.
 */
export function getSidebarListPaths(path: string): string[] {
  const query = new URLSearchParams(path.split('?')[1]);
  if (removeQueryString(path) !== '/chat/sidebar' || query.has('cursor')) return [];
  return [
    getPinnedListPath(query.get('pinned_project_id')),
    ...query.getAll('expanded_project_id').map(getListPath),
  ];
}

/** Divides a response into responses with one list each, and returns them with the paths under which to save them. */
export function splitSidebarResponse(responseText: string): { path: string; text: string }[] {
  // If the lists are missing, nothing is saved, and the sidebar reports the error.
  const { sections = [], visible_conversation_counts: counts }: SidebarResponse =
    JSON.parse(responseText);
  return sections.map((section) => {
    const isPinned = section.kind === 'pinned';
    const group = section.project_id ?? 'none';
    const response: SidebarResponse = {
      sections: [section],
      visible_conversation_counts: isPinned ? {} : { [group]: counts[group] ?? section.total },
    };
    return {
      path: isPinned ? getPinnedListPath(section.project_id) : getListPath(group),
      text: JSON.stringify(response),
    };
  });
}

/** Combines responses from `splitSidebarResponse` into one. */
export function joinSidebarResponses(responseTexts: readonly string[]): string {
  const responses = responseTexts.map((text): SidebarResponse => JSON.parse(text));
  const counts = responses.map((response) => response.visible_conversation_counts);
  const joined: SidebarResponse = {
    sections: responses.flatMap(({ sections }) => sections),
    visible_conversation_counts: Object.assign({}, ...counts),
  };
  return JSON.stringify(joined);
}
