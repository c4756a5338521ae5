import { Icon } from './icon.tsx'

/** What went wrong, said at once. Its place is kept while there is nothing to say, so that nothing moves. */
export const ErrorLine = ({ id, children }: { id?: string; children: string | null }) => (
  <p className="error-line" role="alert" id={id}>
    {children && (
      <>
        <Icon name="alert" size={16} />
        {children}
      </>
    )}
  </p>
)
