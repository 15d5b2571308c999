import type { Link, Parents, Root, Text } from 'mdast';
import { EXIT, visit } from 'unist-util-visit';
import { isRelativeLink } from '../../services/links/link-target';

const isPicture = ['image', 'imageReference'];
const isLink = ['link', 'linkReference'];

/**
 * Replaces images by links, so that they are only loaded if the user clicks. Otherwise, an answer could send data to
 * another host, hidden in the URL of an image. With `keepsProjectImages`, images of the project stay.
 */
export const createImageToLinkPlugin = (keepsProjectImages: boolean) => () => (tree: Root) => {
  let hasPictures = false;
  visit(tree, isPicture, () => {
    hasPictures = true;
    return EXIT;
  });
  if (!hasPictures) return;
  const addresses = new Map<string, string>();
  visit(tree, 'definition', ({ identifier, url }) => void addresses.set(identifier, url));

  const replacePictures = (within: Parents, isInLink: boolean) =>
    visit(within, isPicture, (node, index, parent) => {
      if (node.type !== 'image' && node.type !== 'imageReference') return;
      const url = node.type === 'image' ? node.url : (addresses.get(node.identifier) ?? '');
      if (keepsProjectImages && isRelativeLink(url)) return;
      const text: Text = { type: 'text', value: node.alt || url };
      const link: Link = { type: 'link', url, children: [text] };
      parent?.children.splice(index ?? 0, 1, isInLink ? text : link);
    });
  // Images within links become text, because links can't be nested.
  visit(tree, isLink, (link) => replacePictures(link as Link, true));
  replacePictures(tree, false);
};
