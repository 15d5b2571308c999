/** A script or a style sheet that a page names. */
export interface PageReference {
  kind: 'script' | 'module' | 'style';
  url: URL;
}

export interface PageOutline {
  /** Those from the page's own address. */
  own: PageReference[];
  /** What its scripts say that have no file of their own. */
  inline: string[];
  /** Nothing is to be seen before a script of the page's own has drawn it. */
  isEmpty: boolean;
  /** What packages are called in the browser. */
  hasImportMap: boolean;
}

const UNSEEN = /<!--[\s\S]*?-->|<(noscript|template)\b[\s\S]*?<\/\1\s*>/gi;
const SCRIPT = /<script\b([^>]*)>([\s\S]*?)(?:<\/script\s*>|$)/gi;
const HEAD = /<head\b[\s\S]*?<\/head\s*>|<(title|style)\b[\s\S]*?<\/\1\s*>/gi;
const DRAWS = /document\s*\.\s*(?:body|write|createElement|getElement|querySelector)|\brender\(/;
const SHOWS =
  /<(?:img|svg|canvas|video|audio|iframe|object|embed|input|button|select|textarea|frame)\b/i;

function attribute(tag: string, name: string): string | null {
  const form = new RegExp(
    `(?<![\\w-])${name}(?:\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+)))?`,
    'i',
  );
  const found = form.exec(tag);
  if (!found) return null;
  return (found[1] ?? found[2] ?? found[3] ?? '').replaceAll('&amp;', '&').trim();
}

/** Reads a page as a browser does before it runs any script. */
export function outlinePage(html: string, address: URL): PageOutline {
  const page = html.replace(UNSEEN, '');
  const scripts = Array.from(page.matchAll(SCRIPT), ([, tag = '', text = '']) => ({
    type: attribute(tag, 'type')?.toLowerCase() ?? '',
    source: attribute(tag, 'src'),
    isOld: attribute(tag, 'nomodule') !== null,
    text,
  }));
  const rest = page.replace(SCRIPT, '');
  const base = attribute(/<base\b[^>]*>/i.exec(rest)?.[0] ?? '', 'href') ?? '';
  const place = URL.canParse(base, address.href) ? new URL(base, address) : address;
  const named: { kind: PageReference['kind']; path: string | null }[] = scripts
    .filter(({ type, isOld }) => !isOld && /^(?:module|.*(?:java|ecma)script)?$/.test(type))
    .map(({ type, source }) => ({ kind: type === 'module' ? 'module' : 'script', path: source }));
  for (const [tag] of rest.matchAll(/<link\b[^>]*>/gi)) {
    const relations = attribute(tag, 'rel')?.toLowerCase().split(/\s+/) ?? [];
    if (relations.includes('stylesheet') && !relations.includes('alternate')) {
      named.push({ kind: 'style', path: attribute(tag, 'href') });
    }
  }
  const own = named.flatMap(({ kind, path }) => {
    if (!path || !URL.canParse(path, place.href)) return [];
    const url = new URL(path, place);
    return url.origin === address.origin ? [{ kind, url }] : [];
  });
  const seen = rest.replace(HEAD, '');
  const text = seen.replace(/<[^>]*>|&nbsp;/g, '').trim();
  return {
    own,
    inline: scripts.map((one) => one.text),
    isEmpty: !text && !SHOWS.test(seen) && !scripts.some((one) => DRAWS.test(one.text)),
    hasImportMap: scripts.some(({ type }) => type === 'importmap'),
  };
}
