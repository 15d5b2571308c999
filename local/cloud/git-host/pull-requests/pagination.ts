interface Page {
  page: number;
  limit: number;
}

/** `itemsFromPageStart` must also contain the first item of the next page, if there is one. */
export function createPage<Item>(itemsFromPageStart: Item[], { page, limit }: Page) {
  const truncated = itemsFromPageStart.length > limit;
  return {
    items: itemsFromPageStart.slice(0, limit),
    truncated,
    next_page: truncated ? page + 1 : null,
  };
}

export const createPageFromAllItems = <Item>(items: Item[], page: Page) =>
  createPage(items.slice((page.page - 1) * page.limit), page);
