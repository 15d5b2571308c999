import type { Root } from 'mdast';
import { useCallback, useLayoutEffect, useMemo, useState } from 'react';
import { visit } from 'unist-util-visit';
import { linkIdentity } from './smart-link-labels';

/** The pieces of a text are drawn apart; their links have to be told from each other all the same. */

/** One link to each place, by the name that all of them would have. */
type Namesakes = ReadonlyMap<string, ReadonlyMap<string, string>>;

export interface LinksOfPieces {
  namesakes: Namesakes;
  report(piece: number, links: string): void;
}

const NOTHING: ReadonlyMap<number, string> = new Map();

function findNamesakes(links: readonly string[]): Namesakes {
  const found = new Map<string, Map<string, string>>();
  for (const link of links) {
    const identity = linkIdentity(link);
    if (!identity) continue;
    const places = found.get(identity.name) ?? new Map<string, string>();
    if (!places.has(identity.place)) places.set(identity.place, link);
    found.set(identity.name, places);
  }
  return found;
}

export function useLinksOfPieces(): LinksOfPieces {
  const [byPiece, setByPiece] = useState(NOTHING);
  const report = useCallback(
    (piece: number, links: string) =>
      setByPiece((known) =>
        (known.get(piece) ?? '') === links ? known : new Map(known).set(piece, links),
      ),
    [],
  );
  // Most pieces name nothing new: then no other one is drawn again.
  const links = useMemo(() => {
    const all = [...byPiece.values()].flatMap((joined) => joined.split('\n'));
    return [...new Set(all)].join('\n');
  }, [byPiece]);
  return useMemo(() => ({ namesakes: findNamesakes(links.split('\n')), report }), [links, report]);
}

/** The links of the whole text that those of a piece have to be told from, one a line. */
export function useNamesakes(
  piece: number,
  tree: Root,
  existingPaths: ReadonlySet<string>,
  { namesakes, report }: LinksOfPieces,
): string {
  const links = useMemo(() => {
    const found = new Set(existingPaths);
    visit(tree, 'link', ({ url }) => void found.add(url));
    return [...found].join('\n');
  }, [tree, existingPaths]);

  useLayoutEffect(() => {
    report(piece, links);
    return () => report(piece, '');
  }, [piece, links, report]);

  return useMemo(() => {
    const shared = links.split('\n').flatMap((link) => {
      const places = namesakes.get(linkIdentity(link)?.name ?? '');
      return places && places.size > 1 ? [...places.values()] : [];
    });
    return [...new Set(shared)].join('\n');
  }, [links, namesakes]);
}
