interface Page {
  page: number;
  limit: number;
}

/** A page out of items that begin with it and go on for at least one more, if there is more. */
export function createPage<Item>(items: Item[], { page, limit }: Page) {
  const truncated = items.length > limit;
  return { items: items.slice(0, limit), truncated, next_page: truncated ? page + 1 : null };
}

export const createPageFromAll = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
