/** The upper and the lower edge, in the page's own pixels. */
export interface Box {
  top: number
  bottom: number
}

/**
 * Cuts a long page into paper sheets. A sheet ends above a line of text, a picture or a table row that would not fit on
 * it whole; what is higher than a sheet is cut where the sheet ends.
 */
export const cutPages = (boxes: Box[], total: number, sheet: number): Box[] => {
  const pages: Box[] = []
  for (let top = 0; top < total; ) {
    let bottom = Math.min(top + sheet, total)
    if (bottom < total) {
      const cut = () => boxes.find(box => box.top > top && box.top < bottom && box.bottom > bottom)
      for (let box = cut(); box; box = cut()) bottom = Math.floor(box.top)
      if (bottom <= top) bottom = top + sheet
    }
    pages.push({ top, bottom })
    top = bottom
  }
  return pages
}
