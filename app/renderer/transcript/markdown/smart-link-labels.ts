import type { Link, LinkReference, Root } from 'mdast';
import { visit } from 'unist-util-visit';
import { linkTargetKind, parseLinkTarget } from '../../services/links/link-target';
import {
  classifySmartLink,
  formatLineAndColumn,
  GITHUB_HOST,
  linkTextMatchesTarget,
} from '../../services/links/smart-link';

/** The attribute that passes a link's label to its React component. */
export const SMART_LABEL = 'data-smart-label';
/** The attribute that marks links without an icon. */
export const NO_ICON = 'data-no-icon';

/** The number of links above which a text has no link icons. With more icons, the layout would take seconds. */
const MOST_ICONS = 100;

export const hideIconsIfManyLinks = () => (tree: Root) => {
  const links: (Link | LinkReference)[] = [];
  visit(tree, (node) => {
    if (node.type === 'link' || node.type === 'linkReference') links.push(node);
  });
  if (links.length <= MOST_ICONS) return;
  for (const link of links) link.data = { hProperties: { [NO_ICON]: true } };
};

function repositoryOf(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (url?.hostname !== GITHUB_HOST) return null;
  const [owner, repository] = url.pathname.split('/').filter(Boolean);
  return owner && repository ? `${owner}/${repository}` : null;
}

const pathOf = (link: string) => parseLinkTarget(link).path;

/**
 * Returns the short name of a link, and the file path or GitHub repository that distinguishes it from other links with
 * that name.
 */
export function getLinkNameAndTarget(link: string): { name: string; target: string } | null {
  const name = linkTargetKind(link) && classifySmartLink(link)?.label;
  if (name) return { name, target: pathOf(link) };
  const repository = repositoryOf(link);
  return repository ? { name: GITHUB_HOST, target: repository } : null;
}

function placesByName(links: readonly string[]): Map<string, Set<string>> {
  const linksByName = new Map<string, Set<string>>();
  for (const link of links) {
    const identity = getLinkNameAndTarget(link);
    if (!identity) continue;
    const { name, target } = identity;
    linksByName.set(name, (linksByName.get(name) ?? new Set()).add(target));
  }
  return linksByName;
}

/** Returns the file's name with as many folders as needed to distinguish it from other files of that name. */
function distinctFileLabel(link: string, label: string, peers: ReadonlySet<string>): string {
  if (peers.size < 2) return label;
  const path = pathOf(link);
  const folders = path.split('/');
  const endOf = (count: number) => folders.slice(-count).join('/');
  const isShared = (end: string) =>
    [...peers].some((peer) => peer !== path && `/${peer}`.endsWith(`/${end}`));
  let count = 2;
  while (count < folders.length && isShared(endOf(count))) count++;
  return endOf(count) + formatLineAndColumn(parseLinkTarget(link).hash);
}

const NOTHING: ReadonlySet<string> = new Set();

export const smartLinkLabelsPlugin =
  (linksInOtherPieces: readonly string[] = []) =>
  (tree: Root) => {
    const links: Link[] = [];
    visit(tree, 'link', (node) => void links.push(node));
    const places = placesByName([...links.map(({ url }) => url), ...linksInOtherPieces]);
    const repositories = places.get(GITHUB_HOST) ?? NOTHING;

    for (const link of links) {
      const { url, children } = link;
      const [text] = children;
      if (children.length !== 1 || text?.type !== 'text') continue;
      const smart = linkTextMatchesTarget(text.value, url) ? classifySmartLink(url) : null;
      if (!smart) continue;
      let { label } = smart;
      const repository = repositoryOf(url);
      if (linkTargetKind(url)) {
        label = distinctFileLabel(url, label, places.get(label) ?? NOTHING);
      } else if (repository && repositories.size > 1 && !label.startsWith(repository)) {
        label = `${repository} · ${label}`;
      }
      const properties = { ...link.data?.hProperties, [SMART_LABEL]: label };
      link.data = { ...link.data, hProperties: properties };
    }
  };
