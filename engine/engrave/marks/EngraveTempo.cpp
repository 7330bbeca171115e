#include "engine/engrave/marks/EngraveTempo.h"

namespace NE {
PERSISTENT_CLASS(CEngraveTempo, CEngraveTextCell, 513)

}
