import type { Root } from 'mdast';
import { useCallback, useLayoutEffect, useMemo, useState } from 'react';
import { visit } from 'unist-util-visit';
import { getLinkNameAndTarget } from './smart-link-labels';

/** Gives links different labels if they lead to different files with the same name. */

/** The links in a text, grouped by their short name and then by the file or repository to which they lead. */
type LinksByName = ReadonlyMap<string, ReadonlyMap<string, string>>;

export interface MarkdownLinkRegistry {
  linksByName: LinksByName;
  registerLinksOfPiece(piece: number, links: string): void;
}

const NOTHING: ReadonlyMap<number, string> = new Map();

function groupLinksByName(links: readonly string[]): LinksByName {
  const linksByName = new Map<string, Map<string, string>>();
  for (const link of links) {
    const identity = getLinkNameAndTarget(link);
    if (!identity) continue;
    const places = linksByName.get(identity.name) ?? new Map<string, string>();
    if (!places.has(identity.target)) places.set(identity.target, link);
    linksByName.set(identity.name, places);
  }
  return linksByName;
}

export function useMarkdownLinksByName(): MarkdownLinkRegistry {
  const [linksByPiece, setLinksByPiece] = useState(NOTHING);
  const registerLinksOfPiece = useCallback((piece: number, links: string) => {
    setLinksByPiece((known) => {
      const isKnown = (known.get(piece) ?? '') === links;
      return isKnown ? known : new Map(known).set(piece, links);
    });
  }, []);
  // Returns a string, because a new array would make all pieces of the text render again.
  const allLinks = useMemo(() => {
    const links = [...linksByPiece.values()].flatMap((joinedLinks) => joinedLinks.split('\n'));
    return [...new Set(links)].join('\n');
  }, [linksByPiece]);
  return useMemo(
    () => ({ linksByName: groupLinksByName(allLinks.split('\n')), registerLinksOfPiece }),
    [allLinks, registerLinksOfPiece],
  );
}

/**
 * Returns the links in one piece of a long markdown text, one per line. This includes the paths of existing files,
 * because they are shown as links. Also registers all these links, so that other pieces can detect links with the same
 * name.
 */
export function useRegisterMarkdownLinks(
  pieceIndex: number,
  parsedMarkdown: Root,
  existingFilePaths: ReadonlySet<string>,
  { registerLinksOfPiece }: MarkdownLinkRegistry,
): string {
  const links = useMemo(() => {
    const paths = new Set(existingFilePaths);
    visit(parsedMarkdown, 'link', ({ url }) => void paths.add(url));
    return [...paths].join('\n');
  }, [parsedMarkdown, existingFilePaths]);

  useLayoutEffect(() => {
    registerLinksOfPiece(pieceIndex, links);
    return () => registerLinksOfPiece(pieceIndex, '');
  }, [pieceIndex, links, registerLinksOfPiece]);

  return links;
}

/**
 * Finds which of the given links have the same short name as another link in the text, such as "a/index.ts" and
 * "b/index.ts". Returns these links, and the other links with the same name.
 */
export function useLinksWithDuplicateNames(
  newlineSeparatedLinks: string,
  { linksByName }: MarkdownLinkRegistry,
): string[] {
  // Joins the links to a string. A new array would render this part of the answer again, even if it contained the same
  // links.
  const joinedLinks = useMemo(() => {
    const linksWithSameName = newlineSeparatedLinks.split('\n').flatMap((link) => {
      const name = getLinkNameAndTarget(link)?.name ?? '';
      const namedLinks = [...(linksByName.get(name)?.values() ?? [])];
      return namedLinks.length > 1 ? namedLinks : [];
    });
    return [...new Set(linksWithSameName)].join('\n');
  }, [newlineSeparatedLinks, linksByName]);
  return useMemo(() => joinedLinks.split('\n').filter(Boolean), [joinedLinks]);
}
