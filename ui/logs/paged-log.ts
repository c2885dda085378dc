import { computed, reactive, ref, shallowRef } from 'vue'
import { newestOnly } from '../actions'
import { reasonOf, toast } from '../feedback'

export const PAGE_SIZES = [10, 20, 50, 100]

interface Page<Row> {
  list: Row[]
  total: number
}

/** A log that is read page by page. Of overlapping questions the newest fills the table. */
export function usePagedLog<Row>(
  ask: (page: number, pageSize: number) => Promise<Page<Row>>,
  failure: () => string,
) {
  const list = shallowRef<Row[]>([])
  const loading = ref(false)
  /** The last question had no answer: an empty list means nothing. */
  const failed = ref(false)
  const pagination = reactive({ page: 1, pageSize: 20, total: 0 })
  const totalPage = computed(() => Math.max(1, Math.ceil(pagination.total / pagination.pageSize)))
  const pagerPages = computed(() => buildPagerPages(pagination.page, totalPage.value))
  const question = newestOnly()

  async function fetch(): Promise<void> {
    const isNewest = question()
    loading.value = true
    try {
      let answer = await ask(pagination.page, pagination.pageSize)
      const last = Math.max(1, Math.ceil(answer.total / pagination.pageSize))
      // A filter can leave fewer pages than the one that was open.
      if (isNewest() && pagination.page > last && !answer.list.length) {
        pagination.page = last
        answer = await ask(last, pagination.pageSize)
      }
      if (!isNewest()) return
      failed.value = false
      list.value = answer.list
      pagination.total = answer.total
    } catch (error) {
      if (!isNewest()) return
      failed.value = true
      toast.error(reasonOf(error, failure()))
    } finally {
      if (isNewest()) loading.value = false
    }
  }

  function changePage(page: number) {
    pagination.page = page
    return fetch()
  }
  function changeSize(pageSize: number) {
    pagination.pageSize = pageSize
    return changePage(1)
  }

  return {
    list,
    loading,
    failed,
    pagination,
    totalPage,
    pagerPages,
    fetch,
    changePage,
    changeSize,
  }
}

export const GAP = '...'

/** Up to five numbers around the present page, and the last page behind a gap. */
export function buildPagerPages(page: number, count: number): (number | typeof GAP)[] {
  if (count <= 0) return []
  const end = Math.min(count, Math.max(1, page - 2) + 4)
  const start = Math.max(1, end - 4)
  const pages: (number | typeof GAP)[] = []
  for (let number = start; number <= end; number += 1) pages.push(number)
  if (end < count - 1) pages.push(GAP)
  if (end < count) pages.push(count)
  return pages
}

/** Two days choose a range; anything else none. */
export const bothDays = (range: string[] | null): [string, string] | undefined =>
  range?.length === 2 ? [range[0] as string, range[1] as string] : undefined
