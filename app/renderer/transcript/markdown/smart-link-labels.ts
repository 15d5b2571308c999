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
const endOf = (path: string, count: number) => path.split('/').slice(-count).join('/');

/** Of files with one name each gets as many folders as it takes to tell them apart. */
function distinctFileLabel(link: string, label: string, peers: readonly string[]): string {
  const path = pathOf(link);
  const others = peers.map(pathOf).filter((other) => other !== path);
  if (others.length === 0) return label;
  const depth = path.split('/').length;
  let count = 2;
  while (count < depth && others.some((other) => endOf(other, count) === endOf(path, count))) {
    count++;
  }
  return endOf(path, count) + lineSuffix(parseLinkTarget(link).hash);
}

/** Gives links that show nothing but their address a short name. */
export const smartLinkLabelsPlugin = () => (tree: Root) => {
  const links: Link[] = [];
  visit(tree, 'link', (node) => void links.push(node));
  const repositories = new Set(links.map(({ url }) => repositoryOf(url)).filter(Boolean));

  for (const link of links) {
    const { url, children } = link;
    const [text] = children;
    if (children.length !== 1 || text?.type !== 'text') continue;
    const smart = linkTextMatchesTarget(text.value, url) ? classifySmartLink(url) : null;
    if (!smart) continue;
    let { label } = smart;
    const repository = repositoryOf(url);
    if (linkTargetKind(url)) {
      const peers = links.filter(
        (other) => linkTargetKind(other.url) && classifySmartLink(other.url)?.label === label,
      );
      label = distinctFileLabel(
        url,
        label,
        peers.map((peer) => peer.url),
      );
    } else if (repository && repositories.size > 1 && !label.startsWith(repository)) {
      label = `${repository} · ${label}`;
    }
    const properties = { ...link.data?.hProperties, [SMART_LABEL]: label };
    link.data = { ...link.data, hProperties: properties };
  }
};
