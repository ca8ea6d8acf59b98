/** A doc with every construct, spelled in other ways than the editor's. */
export const HAND_WRITTEN = `---
title: Rounding
---

Rounding, _as we do it_
=======================

Each line is rounded **once**, after its tax.\\
The *total* is the sum of the lines (see FER-128), <br>
and never rounded: 2 * 3 * 4 stays snake_case_here. C++ and C++ too.

![a plan](plan.png) Picture, &copy; sign and <kbd>Esc</kbd> key.


Old invoices
---

* first item, which
  goes on below
* second __strong__ item
    * nested item with \`code\`
    * last nested item
* > a quote in an item

1) one thing
2) other thing

   with its own paragraph

- [ ] open task
- [x] done task
+ bullet after tasks

| Step | Unit |
|:-|-:|
| Line before tax | Fraction of \\| a cent |
| \`a\` | |

> A quote that
goes on lazily

    {
      "indented": {
        "inner": [ 1 ]
      },
      "again": {
        "inner": [ 1 ]
      }
    }

~~~js
const fenced = true;
~~~

#### A small heading

<details>
<summary>More words</summary>

Hidden text with [a link][docs], [docs] and <https://example.com/a_b>.

</details>

++Underlined++ words[^1] and session:0B4F6C1E-1111-4222-8333-444455556666 named.

***

[^1]: A footnote of words.

[docs]: https://example.com/docs "Docs"
[other]: https://example.com/other
`;
