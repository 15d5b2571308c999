import type { Link, Root } from 'mdast';
import { visit } from 'unist-util-visit';
import { linkTargetKind, parseLinkTarget } from '../../services/links/link-target';
import {
  classifySmartLink,
  GITHUB_HOST,
  lineSuffix,
  linkTextMatchesTarget,
} from '../../services/links/smart-link';

/** The attribute that carries a link's label to its element. */
export const SMART_LABEL = 'data-smart-label';

function repositoryOf(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (url?.hostname !== GITHUB_HOST) return null;
  const [owner, repository] = url.pathname.split('/').filter(Boolean);
  return owner && repository ? `${owner}/${repository}` : null;
}

const pathOf = (link: string) => parseLinkTarget(link).path;

/** The linked files by the short name that they would have. */
function filesByName(links: readonly Link[]): Map<string, string[]> {
  const named = new Map<string, Set<string>>();
  for (const { url } of links) {
    const name = linkTargetKind(url) && classifySmartLink(url)?.label;
    if (name) named.set(name, (named.get(name) ?? new Set()).add(pathOf(url)));
  }
  return new Map([...named].map(([name, paths]) => [name, [...paths]]));
}

/** Of files with one name each gets as many folders as it takes to tell them apart. */
function distinctFileLabel(link: string, label: string, peers: readonly string[]): string {
  if (peers.length < 2) return label;
  const path = pathOf(link);
  const folders = path.split('/');
  const endOf = (count: number) => folders.slice(-count).join('/');
  const isShared = (end: string) =>
    peers.some((peer) => peer !== path && `/${peer}`.endsWith(`/${end}`));
  let count = 2;
  while (count < folders.length && isShared(endOf(count))) count++;
  return endOf(count) + lineSuffix(parseLinkTarget(link).hash);
}

/** Gives links that show nothing but their address a short name. */
export const smartLinkLabelsPlugin = () => (tree: Root) => {
  const links: Link[] = [];
  visit(tree, 'link', (node) => void links.push(node));
  const repositories = new Set(links.map(({ url }) => repositoryOf(url)).filter(Boolean));
  const files = filesByName(links);

  for (const link of links) {
    const { url, children } = link;
    const [text] = children;
    if (children.length !== 1 || text?.type !== 'text') continue;
    const smart = linkTextMatchesTarget(text.value, url) ? classifySmartLink(url) : null;
    if (!smart) continue;
    let { label } = smart;
    const repository = repositoryOf(url);
    if (linkTargetKind(url)) {
      label = distinctFileLabel(url, label, files.get(label) ?? []);
    } else if (repository && repositories.size > 1 && !label.startsWith(repository)) {
      label = `${repository} · ${label}`;
    }
    const properties = { ...link.data?.hProperties, [SMART_LABEL]: label };
    link.data = { ...link.data, hProperties: properties };
  }
};
