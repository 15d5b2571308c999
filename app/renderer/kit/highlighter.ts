/*
 * Converts source code into a compact list of colored tokens. The grammars are registered once
 * when the module loads, and a table maps their many class names to a few token kinds.
 * `tokenizeCode` then walks the syntax tree that refractor returns and flattens it into two
 * parallel arrays, one with the end of each token and one with its kind.
 */
import bash from 'refractor/bash';
import c from 'refractor/c';
import { refractor } from 'refractor/core';
import cpp from 'refractor/cpp';
import csharp from 'refractor/csharp';
import css from 'refractor/css';
import dart from 'refractor/dart';
import diff from 'refractor/diff';
import docker from 'refractor/docker';
import go from 'refractor/go';
import graphql from 'refractor/graphql';
import hcl from 'refractor/hcl';
import ini from 'refractor/ini';
import java from 'refractor/java';
import json from 'refractor/json';
import jsx from 'refractor/jsx';
import kotlin from 'refractor/kotlin';
import less from 'refractor/less';
import lua from 'refractor/lua';
import makefile from 'refractor/makefile';
import markdown from 'refractor/markdown';
import php from 'refractor/php';
import powershell from 'refractor/powershell';
import protobuf from 'refractor/protobuf';
import python from 'refractor/python';
import ruby from 'refractor/ruby';
import rust from 'refractor/rust';
import scss from 'refractor/scss';
import sql from 'refractor/sql';
import swift from 'refractor/swift';
import toml from 'refractor/toml';
import tsx from 'refractor/tsx';
import yaml from 'refractor/yaml';
import { type CodeTokens, type TokenKind, tokenKinds } from './code-words';

/** The languages with syntax highlighting. */
const languages = [
  bash,
  c,
  cpp,
  csharp,
  css,
  dart,
  diff,
  docker,
  go,
  graphql,
  hcl,
  ini,
  java,
  json,
  jsx,
  kotlin,
  less,
  lua,
  makefile,
  markdown,
  php,
  powershell,
  protobuf,
  python,
  ruby,
  rust,
  scss,
  sql,
  swift,
  toml,
  tsx,
  yaml,
];
// The grammars must be registered before the aliases that refer to them. Some languages also
// register those they build on, so `ts` and `markup` work without an import here.
for (const language of languages) refractor.register(language);
refractor.alias({
  bash: ['console', 'shellsession', 'terminal', 'zsh'],
  csharp: 'c#',
  cpp: 'c++',
  go: 'golang',
  hcl: ['terraform', 'tf'],
  ini: ['conf', 'env'],
  json: ['json5', 'jsonc'],
  markup: 'vue',
  rust: 'rs',
});

/**
 * Lists the class names of each kind, separated by spaces. Naming punctuation under `plain`
 * matters inside strings: the `${` of a template would otherwise take the color of the string
 * around it.
 */
const kindsOfNames: Record<TokenKind, string> = {
  plain: 'operator punctuation',
  comment: 'comment prolog cdata',
  keyword: 'keyword important',
  string: 'string attr-value regex',
  number: 'number boolean constant attr-name property',
  function: 'function function-variable',
  class: 'class-name builtin variable',
  tag: 'tag inserted selector',
  deleted: 'deleted',
};
/**
 * Inverts the table, so that "prolog" and "cdata" both lead to the index of `comment`.
 */
const kindIndexByName = new Map(
  tokenKinds.flatMap((kind, kindIndex) =>
    kindsOfNames[kind].split(' ').map((name) => [name, kindIndex]),
  ),
);

type Tree = ReturnType<typeof refractor.highlight>['children'];

/** Splits code into tokens of different kinds. Returns null if the language is unknown. */
export function tokenizeCode(code: string, language: string): CodeTokens | null {
  // Checked first, because refractor throws an error for a language it doesn't know.
  if (!refractor.registered(language)) return null;
  const ends: number[] = [];
  const kinds: number[] = [];
  // The position in the code after the text visited so far. A token needs no start, because it
  // begins where the previous one ends.
  let end = 0;
  const collectTokens = (tree: Tree, outerKind: number): void => {
    for (const node of tree) {
      if (node.type === 'text') {
        end += node.value.length;
        // Merge adjacent text of the same kind into one token.
        if (kinds.at(-1) === outerKind) ends.pop();
        else kinds.push(outerKind);
        // In `a = b`, the pieces end at 2, 3 and 5 but are all plain, so a single token with the
        // end 5 remains.
        ends.push(end);
      } else if (node.type === 'element') {
        // Brings a single class name, a list or a missing value into the same form, a list of
        // strings.
        const names = [node.properties.className].flat().map(String);
        // The last known name wins, since general names follow the specific ones, as in
        // "interpolation-punctuation punctuation".
        const knownName = names.findLast((name) => kindIndexByName.has(name)) ?? '';
        // Tokens of an unknown type keep the color of the surrounding code.
        collectTokens(node.children, kindIndexByName.get(knownName) ?? outerKind);
      }
    }
  };
  collectTokens(refractor.highlight(code, language).children, 0);
  // Typed arrays have buffers of their own, which the worker can transfer to the page without
  // copying. One byte is enough for a kind, but not for a position.
  return { ends: Uint32Array.from(ends), kinds: Uint8Array.from(kinds) };
}
