#pragma once
#include "functions/tree/FunctionTree.h"

inline namespace tessarin {

class BasicFunction;

// Visits the sensor models of a function tree. If z is NaN, finds the first height that is not 0; otherwise sets the height of all models
// to z.
class TESSARIN_API SynchronizeConstantZOperator : public ForeachOperator {
public:
    SynchronizeConstantZOperator(BasicFunction* function, double z);
    HRESULT Operate(IUnknown* node) override;

    double m_z;
    BasicFunction* m_function;  // opens the inputs of leaves; may be null
    bool m_zKnown;
};

}
