import { t } from '../../shared/texts/index.ts'
import type { RowOf } from '../kit/clients/writer-client.ts'
import { productTakesClass } from '../kit/formats/country.ts'

type Product = Pick<RowOf<'searchProducts'>, 'kind' | 'medicineClass' | 'source' | 'controlled' | 'precursor'>

/** Tags behind a product's name, such as "Controlled". People have to know these before they hand the product over. */
export const ProductTags = ({ product }: { product: Product }) => {
  const { medicineClass, source, controlled, precursor } = product
  return (
    <>
      {productTakesClass(product) && (
        <>
          {medicineClass && <span className="tag">{t('tag.class', { medicineClass })}</span>}
          {!medicineClass && source === 'catalogue' && <span className="tag">{t('tag.unconfirmed')}</span>}
          {controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
          {precursor && <span className="tag tag-warn">{t('tag.precursor')}</span>}
        </>
      )}
      {source === 'local' && <span className="tag tag-line">{t('tag.local')}</span>}
    </>
  )
}
