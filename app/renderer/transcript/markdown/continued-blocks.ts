import type { ListItem, Root, Table } from 'mdast';

/**
 * Markdown plugins for long paragraphs, lists and tables. These are split into pieces that are rendered separately, and
 * the plugins make the pieces look like one block.
 */

const REST = { hProperties: { className: ['is-rest'] } };

export const createMarkdownPluginForSplitParagraph = () => (tree: Root) => {
  const continuedBlock = tree.children.find(
    ({ type }) => type !== 'definition' && type !== 'noteCounts',
  );
  if (continuedBlock && ['paragraph', 'blockquote'].includes(continuedBlock.type))
    continuedBlock.data = REST;
};

/** When a list item has been split in two, puts the second part into a list item without a bullet or number. */
export const createSplitListItemPlugin = (isNumberedList: boolean) => () => (tree: Root) => {
  const children = tree.children as ListItem['children'];
  const item: ListItem = { type: 'listItem', spread: true, children, data: REST };
  tree.children = [{ type: 'list', ordered: isNumberedList, children: [item] }];
};

const hasHeader = ({ children: [header] }: Table) =>
  header?.children.some((cell) => cell.children.length > 0);

export const createTableColumnWidthsPlugin = (columnWidths: string) => () => (tree: Root) => {
  const table = tree.children.find((node) => node.type === 'table');
  if (!table) return;
  const { hProperties } = hasHeader(table) ? {} : REST;
  table.data = { hProperties: { ...hProperties, columns: columnWidths } };
};
