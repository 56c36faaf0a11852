/**
 * Makes a row of a flat list open its document. A click or Space leaves the focus in the list; Enter and a double click
 * move it to the document.
 */
export function opensDocument<Row extends HTMLElement>(row: Row, open: (takesFocus: boolean) => void): Row {
  row.onclick = () => open(false)
  row.ondblclick = ({ target }) => {
    // Not for the action buttons in the row.
    if ((target as Element).closest('button, .row') === row) open(true)
  }
  row.onkeydown = (event) => {
    if (event.key !== 'Enter' || event.target !== row) return
    // A button would also be clicked.
    event.preventDefault()
    open(true)
  }
  return row
}
